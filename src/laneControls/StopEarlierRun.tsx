import { useState } from "react";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sendAct } from "../lib/sendAct.js";

interface Props {
  /** A run from before the app was last closed. It still occupies the lane. */
  runId: string;
  onStopped: () => void;
}

/** Stops the earlier run that prevents a lane from being started. */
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
