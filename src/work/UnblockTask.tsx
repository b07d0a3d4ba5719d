import { useState } from "react";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useIsOpen } from "../lib/useIsOpen.js";

/** Lets a task go on that an agent, or the operator, had blocked. */
export function UnblockTask({ taskId, packetPath }: { taskId: string; packetPath: string }) {
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isOpen = useIsOpen();

  const unblock = async () => {
    setIsSending(true);
    setProblem(null);
    const outcome = await sendAct(() =>
      appendPacketEvent({
        filePath: packetPath,
        taskId,
        action: "unblock",
        state: "READY",
        verdict: "Operator cleared the blocker.",
      }),
    );
    setIsSending(false);
    if (outcome.kind === "done") return;
    const text = `${taskId} is still blocked: ${outcome.message}`;
    if (isOpen()) setProblem(text);
    else notify.error(text);
  };
  return (
    <>
      <Button kind="primary" busy={isSending} onClick={unblock}>
        {isSending ? "Unblocking…" : "Unblock"}
      </Button>
      {problem && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
    </>
  );
}
