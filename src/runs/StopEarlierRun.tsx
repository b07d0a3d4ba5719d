import { useState } from "react";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sendAct } from "../lib/sendAct.js";

interface Props {
  /** It was started before the application was closed, and holds the lane. */
  runId: string;
  onStopped: () => void;
}

/** Ends the agent because of which a lane refuses its start. */
export function StopEarlierRun({ runId, onStopped }: Props) {
  const [isStopping, setStopping] = useState(false);
  const [problem, setProblem] = useState<string>();

  async function stop(): Promise<void> {
    setStopping(true);
    setProblem(undefined);
    const outcome = await sendAct(async () => await getTavrinBridge()?.stopAgentRun(runId));
    setStopping(false);
    if (outcome.kind === "done") onStopped();
    else setProblem(outcome.message);
  }

  return (
    <>
      <Button busy={isStopping} onClick={() => void stop()}>
        {isStopping ? "Stopping…" : "Stop it"}
      </Button>
      {problem && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
    </>
  );
}
