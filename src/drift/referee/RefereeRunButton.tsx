import { CHARGED_TEXT } from "../../account/credits.js";
import { createPaidAnswers } from "../../account/paidAnswers.js";
import { useBoard } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { getTavrinBridge, hasHostedService } from "../../lib/bridge.js";
import { useRefereeClosed } from "./refereeAccess.js";
import {
  type RefereeOutcomeNote,
  type RefereeTarget,
  runRefereeOnRequest,
} from "./refereeOnRequest.js";

interface Props {
  target: RefereeTarget;
  /** The record has a verdict already, so another check would only cost something. */
  isRefereed: boolean;
}

const { usePaidAnswer, ask } = createPaidAnswers<RefereeOutcomeNote>();

/**
 * Has a return checked by a model from another company. The button disappears once the verdict is
 * on the record.
 */
export function RefereeRunButton({ target, isRefereed }: Props) {
  const closed = useRefereeClosed();
  const refresh = useBoard((board) => board.refresh);
  const question = JSON.stringify(target);
  const { isAwaited: isRunning, answer: outcome } = usePaidAnswer(question);
  const bridge = getTavrinBridge();
  if (!bridge || !hasHostedService()) return null;

  async function run(): Promise<void> {
    if (!bridge) return;
    const told = await ask(question, async () =>
      closed === null
        ? await runRefereeOnRequest(target, bridge)
        : { recorded: false, text: closed },
    );
    // The page shows the recorded verdict, so the board is read again.
    if (told?.recorded) void refresh();
  }

  return (
    <>
      {(isRunning || !(isRefereed || outcome?.recorded)) && (
        <span className="line">
          <Button
            small
            busy={isRunning}
            title="Runs an independent check of this result against the evidence. A referee from a different vendor than this agent compares it with the recorded decisions."
            onClick={() => void run()}
          >
            {isRunning ? "Asking the referee…" : "Check this result"}
          </Button>
          <span className="hint">{CHARGED_TEXT}</span>
        </span>
      )}
      {outcome && !isRunning && <p role="status">{outcome.text}</p>}
    </>
  );
}
