/*
 * Draws one ledger row as a card that behaves as a single button, by mouse or keyboard. The row
 * goes whole to the cue rules and the shared fact components, so the card decides little more than
 * which parts appear. A module variable carries the focus across a move: the card being removed
 * leaves its task id there, and the card mounted for the same task picks it up.
 */
import { memo, type RefObject, useLayoutEffect, useRef } from "react";
import { Measured } from "../components/ui/Measured.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { AgentReportLine, CueTypeChip, LaneFacts, TruthGapChip } from "./LaneFacts.js";
import { laneCueType, nextStep } from "./laneCues.js";

interface Props {
  card: LedgerRow;
  onSelect: (taskId: string) => void;
}

/** One task on the board. Clicking anywhere on the card opens it. */
export const LaneCard = memo(function LaneCard({ card, onSelect }: Props) {
  const { taskId, title, ownerName, truthGap, agentReport, nextAction, lostReturns } = card;
  const cue = laneCueType(card);
  const element = useRef<HTMLDivElement>(null);
  useKeptFocus(taskId, element);
  return (
    <li>
      {/* biome-ignore lint/a11y/useSemanticElements: a button can't hold a list of facts */}
      <div
        ref={element}
        className="row lane"
        role="button"
        tabIndex={0}
        data-task={taskId}
        onClick={() => onSelect(taskId)}
        onKeyDown={(event) => {
          // A div with the button role gets no key activation from the browser. Without
          // preventDefault, Space would also scroll the page.
          if (event.key !== "Enter" && event.key !== " ") return;
          event.preventDefault();
          onSelect(taskId);
        }}
      >
        <header>
          <Measured className="faint">{taskId}</Measured>
          <strong className="cut" title={title ?? undefined}>
            {title ?? "(untitled)"}
          </strong>
          <span className="muted cut">· {ownerName}</span>
          <span className="end line">
            {cue && <CueTypeChip type={cue} row={card} title="the lane's outstanding Cue" />}
            <TruthGapChip gap={truthGap} />
          </span>
        </header>
        <LaneFacts row={card} withFailure />
        <AgentReportLine report={agentReport} />
        {lostReturns.map(({ label, text }) => (
          <p key={label} className="pending" title={text}>
            {label}
          </p>
        ))}
        {nextAction.actor !== "nobody" && (
          <p className="muted next">Next · {nextStep(card).text}</p>
        )}
      </div>
    </li>
  );
});

/** The task whose card had the focus when it was removed from its group. */
let moved: string | null = null;

/** Keeps the focus on a card that moves to another group. */
function useKeptFocus(taskId: string, card: RefObject<HTMLElement | null>): void {
  // React runs the old card's layout cleanup before the new card's layout effect in the same
  // commit, so the id is there in time.
  useLayoutEffect(() => {
    const element = card.current;
    // Restores the focus only if it fell back to the body; a control that took it meanwhile keeps
    // it.
    if (moved === taskId && document.activeElement === document.body) element?.focus();
    if (moved === taskId) moved = null;
    return () => {
      // The element must still be in the document here, since a removed one is no longer the
      // active element.
      if (element && element === document.activeElement) moved = taskId;
    };
  }, [taskId, card]);
}

export function laneCardOf(taskId: string): HTMLElement | null {
  return document.querySelector(`.lane[data-task="${CSS.escape(taskId)}"]`);
}
