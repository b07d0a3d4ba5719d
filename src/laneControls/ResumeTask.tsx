import { useState } from "react";
import type { PacketState, StateRead } from "../../common/board/packet/states.js";
import type { PacketEventRequest } from "../../common/board/packetEvents.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useIsOpen } from "../lib/useIsOpen.js";

export interface SetAsideTask {
  taskId: string;
  packetPath: string;
  /** The task's own State, and the one in which it goes on. */
  state: StateRead;
  resumedState: PacketState;
}

/** How a task that was set aside goes on, by its State. */
const RESUMES = {
  BLOCKED: {
    action: "unblock",
    label: "Unblock",
    busyLabel: "Unblocking…",
    verdict: "Operator cleared the blocker.",
    failed: "is still blocked",
  },
  DEFERRED: {
    action: "claim",
    label: "Un-park",
    busyLabel: "Un-parking…",
    verdict: "Operator took the task up again where it stood.",
    failed: "is still parked",
  },
} satisfies Partial<Record<StateRead, object>>;

function resumeEvent(
  { taskId, packetPath, resumedState }: SetAsideTask,
  { action, verdict }: Pick<(typeof RESUMES)[keyof typeof RESUMES], "action" | "verdict">,
): Omit<PacketEventRequest, "boardFolderPath"> {
  return { filePath: packetPath, taskId, action, state: resumedState, verdict };
}

export const unblockEvent = (task: SetAsideTask) => resumeEvent(task, RESUMES.BLOCKED);

/** Lets a blocked or parked task go on where it stood. */
export function ResumeTask({ isSecond, ...task }: SetAsideTask & { isSecond?: boolean }) {
  const { taskId, state } = task;
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isOpen = useIsOpen();
  if (state !== "BLOCKED" && state !== "DEFERRED") return null;
  const resumes = RESUMES[state];
  const { label, busyLabel, failed } = resumes;

  const resume = async () => {
    setIsSending(true);
    setProblem(null);
    const outcome = await sendAct(() => appendPacketEvent(resumeEvent(task, resumes)));
    setIsSending(false);
    if (outcome.kind === "done") return;
    const text = `${taskId} ${failed}: ${outcome.message}`;
    if (isOpen()) setProblem(text);
    else notify.error(text);
  };
  return (
    <div className="stack" data-testid="resume-task">
      <div>
        <Button kind={isSecond ? "plain" : "primary"} busy={isSending} onClick={resume}>
          {isSending ? busyLabel : label}
        </Button>
      </div>
      {problem && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
    </div>
  );
}
