import { type ReactNode, useState } from "react";
import { LinkButton } from "./LinkButton.js";

interface Props<Item> {
  items: readonly Item[];
  /** How many are shown at first, and with each press. */
  step: number;
  children: (shown: readonly Item[]) => ReactNode;
}

/** A part of a long list at a time, because each entry takes a moment to draw. */
export function PartOfList<Item>({ items, step, children }: Props<Item>) {
  const [shown, setShown] = useState(step);
  const more = items.length - shown;
  return (
    <>
      {children(items.slice(0, shown))}
      {more > 0 && (
        <p>
          <LinkButton onClick={() => setShown(shown + step)}>
            Show {Math.min(more, step)} more of {more.toLocaleString()}
          </LinkButton>
        </p>
      )}
    </>
  );
}
