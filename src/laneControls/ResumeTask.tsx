/*
 * Offers a button that appends a resume event to the packet of a task that was set aside. The
 * state picks the wording and the event, and a failure is reported beside the button or, if that
 * is no longer open, as a notification.
 */
import { useState } from "react";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useIsOpen } from "../lib/useIsOpen.js";
import { RESUMES, resumeEvent, type SetAsideTask } from "./acts/resumeTask.js";

/** Lets a blocked or parked task go on where it stood. */
export function ResumeTask({ isSecond, ...task }: SetAsideTask & { isSecond?: boolean }) {
  const { taskId, state } = task;
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isOpen = useIsOpen();
  // Below the hooks, whose order must not change. It also narrows the state to the two keys looked
  // up in RESUMES.
  if (state !== "BLOCKED" && state !== "DEFERRED") return null;
  const resumes = RESUMES[state];
  const { label, busyLabel, failed } = resumes;

  const resume = async () => {
    setIsSending(true);
    setProblem(null);
    const outcome = await sendAct(() => appendPacketEvent(resumeEvent(task, resumes)));
    setIsSending(false);
    // Success needs no message here, and the problem was already cleared before sending.
    if (outcome.kind === "done") return;
    const text = `${taskId} ${failed}: ${outcome.message}`;
    // Asked after the wait, since the operator may have left in the meantime.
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
