import { useState } from "react";
import { useBoard } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { useRefereeClosed } from "./refereeAccess.js";
import {
  type RefereeOutcomeNote,
  type RefereeTarget,
  runRefereeOnRequest,
} from "./refereeOnRequest.js";

/** Has a return checked by a model of another company. Gone once a verdict is on the record. */
export function RefereeRunButton({ target }: { target: RefereeTarget }) {
  const closed = useRefereeClosed();
  const refresh = useBoard((board) => board.refresh);
  const [isRunning, setIsRunning] = useState(false);
  const [outcome, setOutcome] = useState<RefereeOutcomeNote | null>(null);
  const bridge = getTavrinBridge();
  if (!bridge) return null;

  async function run(): Promise<void> {
    if (!bridge || closed !== null) {
      setOutcome({ recorded: false, text: closed ?? "" });
      return;
    }
    setIsRunning(true);
    const told = await runRefereeOnRequest(target, bridge);
    setOutcome(told);
    setIsRunning(false);
    // The page around it says what the record says of the referee.
    if (told.recorded) void refresh();
  }

  return (
    <>
      {!outcome?.recorded && (
        <Button
          small
          busy={isRunning}
          title="Runs an independent check of this result against the evidence. A referee from a different vendor than this agent compares it with the recorded decisions."
          onClick={() => void run()}
        >
          {isRunning ? "Asking the referee…" : "Check this result"}
        </Button>
      )}
      {outcome && !isRunning && <p role="status">{outcome.text}</p>}
    </>
  );
}
