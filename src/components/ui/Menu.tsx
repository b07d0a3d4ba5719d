import { Check } from "lucide-react";
import { DropdownMenu } from "radix-ui";
import { type ReactElement, type ReactNode, useContext } from "react";
import { Icon, type LucideIcon } from "./Icon.js";
import { IsCovered } from "./isCovered.js";
import { Keys } from "./Keys.js";
import "./menu.css";

interface Props {
  /** One `Button`. It opens the menu and names it. */
  trigger: ReactElement;
  /** `MenuItem`s and `MenuHeading`s. */
  children: ReactNode;
  side?: "top" | "bottom" | "left" | "right";
  align?: "start" | "end";
  onOpenChange?: (open: boolean) => void;
}

/** Acts that don't need a button of their own. Arrow keys move, a press outside closes it. */
export function Menu({ trigger, children, side = "bottom", align = "end", onOpenChange }: Props) {
  const isCovered = useContext(IsCovered);
  return (
    // Anew, and so closed, when something comes to stand over the page.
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
  /** A second line; says why where the item is disabled. */
  hint?: ReactNode;
  /** As in "Ctrl ,". */
  keys?: string;
  /** For one of several choices: a check stands behind the chosen one. */
  checked?: boolean;
  /** For a choice of several: the menu waits for the next one. */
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

/** Names the items below it. */
export function MenuHeading({ children }: { children: ReactNode }) {
  return <DropdownMenu.Label className="muted">{children}</DropdownMenu.Label>;
}
