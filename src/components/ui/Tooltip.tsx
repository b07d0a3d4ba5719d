import { Tooltip as Toolkit } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
import "./tooltip.css";

interface Props {
  /** Never the only copy of a fact. Without one the child stands alone. */
  text: ReactNode;
  side?: "top" | "bottom" | "left" | "right";
  /** One element that can have the focus. */
  children: ReactElement;
}

/** A word about a control, on hover and on focus. */
export function Tooltip({ text, side = "top", children }: Props) {
  if (!text) return children;
  return (
    <Toolkit.Provider delayDuration={300}>
      <Toolkit.Root>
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
