import { Tooltip as Toolkit } from "radix-ui";
import { type ReactElement, type ReactNode, useState } from "react";
import "./tooltip.css";

interface Props {
  /**
   * Must not contain information that isn't available elsewhere. Without a text, nothing is shown.
   */
  text: ReactNode;
  side?: "top" | "bottom" | "left" | "right";
  /** One element that can have the focus. */
  children: ReactElement;
}

/** A short explanation of a control, shown when the mouse is over it or it has the focus. */
export function Tooltip({ text, side = "top", children }: Props) {
  const [open, setOpen] = useState(false);
  // Otherwise the tooltip would stay open without a text, and reappear by itself with the next one.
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
