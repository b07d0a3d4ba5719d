import { useState } from "react";
import {
  normalizeStateForRead,
  type PacketState,
  type StateRead,
} from "../../common/board/packet/states.js";
import type { SignalRecord } from "../board/packetRecord.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { Quote } from "../components/ui/Quote.js";
import { signalReportQuote } from "../drift/reviewTexts.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useIsOpen } from "../lib/useIsOpen.js";

interface Props {
  taskId: string;
  packetPath: string;
  /** The task's own State, and the one in which it goes on. */
  state: StateRead;
  resumedState: PacketState;
  /** The newest return of the task, unless it is already on screen. */
  returned: SignalRecord | null;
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

/** Lets a blocked or parked task go on where it stood. */
export function ResumeTask({ taskId, packetPath, state, resumedState, returned }: Props) {
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isOpen = useIsOpen();
  if (state !== "BLOCKED" && state !== "DEFERRED") return null;
  const { action, label, busyLabel, verdict, failed } = RESUMES[state];

  const resume = async () => {
    setIsSending(true);
    setProblem(null);
    const outcome = await sendAct(() =>
      appendPacketEvent({ filePath: packetPath, taskId, action, state: resumedState, verdict }),
    );
    setIsSending(false);
    if (outcome.kind === "done") return;
    const text = `${taskId} ${failed}: ${outcome.message}`;
    if (isOpen()) setProblem(text);
    else notify.error(text);
  };
  return (
    <div className="stack" data-testid="resume-task">
      {state === "BLOCKED" && <Blocker returned={returned} />}
      <div>
        <Button kind="primary" busy={isSending} onClick={resume}>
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

/** Shows what the agent said it needs, if it was the agent that blocked the task. */
function Blocker({ returned }: { returned: SignalRecord | null }) {
  const said = signalReportQuote(returned);
  if (!said || normalizeStateForRead(said.state) !== "BLOCKED") return null;
  return (
    <>
      <Chip tone="claim">agent’s own words · unverified</Chip>
      <Quote claim>“{said.quote}”</Quote>
    </>
  );
}
