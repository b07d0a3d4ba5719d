/*
 * Shows an empty list's message with the caller's action, and beside it a link button that opens
 * and closes the example card below.
 */
import { type ReactNode, useState } from "react";
import { EmptyState } from "../components/ui/EmptyState.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import type { EmptyStateCopy } from "../lib/emptyStates.js";
import { DriftExampleCard } from "./DriftExampleCard.js";

/** An empty list's text and first action, with an example of what a referee can find. */
export function EmptyWithExample({ copy, action }: { copy: EmptyStateCopy; action: ReactNode }) {
  // Local state, so the example is closed again after a remount. The card isn't mounted until the
  // operator opens it.
  const [isExampleOpen, setIsExampleOpen] = useState(false);
  return (
    <>
      <EmptyState
        title={copy.title}
        action={
          <div className="line">
            {action}
            <LinkButton
              aria-expanded={isExampleOpen}
              onClick={() => setIsExampleOpen(!isExampleOpen)}
            >
              {copy.secondary}
            </LinkButton>
          </div>
        }
      >
        {copy.body}
      </EmptyState>
      {isExampleOpen && <DriftExampleCard />}
    </>
  );
}
