import { Check } from "lucide-react";
import { DropdownMenu } from "radix-ui";
import { type ReactElement, type ReactNode, useContext } from "react";
import { Icon, type LucideIcon } from "./Icon.js";
import { IsCovered } from "./isCovered.js";
import { Keys } from "./Keys.js";
import "./menu.css";

interface Props {
  /** The `Button` that opens the menu and gives it its name. */
  trigger: ReactElement;
  /** `MenuItem`s and `MenuHeading`s. */
  children: ReactNode;
  side?: "top" | "bottom" | "left" | "right";
  align?: "start" | "end";
  onOpenChange?: (open: boolean) => void;
}

/**
 * Actions that don't need their own button. The arrow keys move between them, and a click outside
 * closes the menu.
 */
export function Menu({ trigger, children, side = "bottom", align = "end", onOpenChange }: Props) {
  const isCovered = useContext(IsCovered);
  return (
    // A new key closes the menu when something covers the page.
    <DropdownMenu.Root key={String(isCovered)} modal={false} onOpenChange={onOpenChange}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content className="menu" side={side} align={align} sideOffset={4}>
          {children}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

interface ItemProps {
  icon?: LucideIcon;
  /** A second line. If the item is disabled, it should say why. */
  hint?: ReactNode;
  /** For example "Ctrl ,". */
  keys?: string;
  /** For one of several options: shows a check mark at the selected one. */
  checked?: boolean;
  /** The menu stays open, so that several options can be changed. */
  staysOpen?: boolean;
  disabled?: boolean;
  onSelect: () => void;
  children: ReactNode;
}

export function MenuItem(props: ItemProps) {
  const { icon, hint, keys, checked, staysOpen, disabled, onSelect, children } = props;
  const select = (event: Event) => {
    if (staysOpen) event.preventDefault();
    onSelect();
  };
  const content = (
    <>
      {icon && <Icon of={icon} />}
      <span>
        {children}
        {hint && <small>{hint}</small>}
      </span>
      {keys && <Keys keys={keys} />}
    </>
  );
  if (checked === undefined) {
    return (
      <DropdownMenu.Item disabled={disabled} onSelect={select}>
        {content}
      </DropdownMenu.Item>
    );
  }
  return (
    <DropdownMenu.CheckboxItem checked={checked} disabled={disabled} onSelect={select}>
      {content}
      <DropdownMenu.ItemIndicator asChild>
        <Icon of={Check} className="end" />
      </DropdownMenu.ItemIndicator>
    </DropdownMenu.CheckboxItem>
  );
}

/** A heading for the items below it. */
export function MenuHeading({ children }: { children: ReactNode }) {
  return <DropdownMenu.Label className="muted">{children}</DropdownMenu.Label>;
}
