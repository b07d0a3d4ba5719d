import { Tooltip as Toolkit } from "radix-ui";
import { type ReactElement, type ReactNode, useState } from "react";
import "./tooltip.css";

interface Props {
  /** Never the only copy of a fact. Nothing is shown without one. */
  text: ReactNode;
  side?: "top" | "bottom" | "left" | "right";
  /** One element that can have the focus. */
  children: ReactElement;
}

/** A word about a control, on hover and on focus. */
export function Tooltip({ text, side = "top", children }: Props) {
  const [open, setOpen] = useState(false);
  // Without a text nothing closes it, and it would come up by itself once there is one.
  if (open && !text) setOpen(false);
  return (
    <Toolkit.Provider delayDuration={300}>
      <Toolkit.Root open={open} onOpenChange={setOpen}>
        <Toolkit.Trigger asChild>{children}</Toolkit.Trigger>
        <Toolkit.Portal>
          <Toolkit.Content className="tooltip" side={side} sideOffset={6}>
            {text}
          </Toolkit.Content>
        </Toolkit.Portal>
      </Toolkit.Root>
    </Toolkit.Provider>
  );
}
