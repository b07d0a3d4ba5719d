/*
 * Offers a button that clears the blocker of a task, below the agent's own words about it if there
 * are any. A press appends an "unblock" event with the state READY through the board's store.
 * Success only ends the busy state here, while a failure becomes a message.
 */
import { useState } from "react";
import { normalizeStateForRead } from "../../common/board/packet/states.js";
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
  /** The newest return of the task. */
  returned: SignalRecord | null;
}

/** Lets a blocked task continue. */
export function UnblockTask({ taskId, packetPath, returned }: Props) {
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const isOpen = useIsOpen();

  const unblock = async () => {
    setIsSending(true);
    // Removes the message of the last attempt, so that it doesn't stand there during a new one.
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
    // Comes before the outcome is looked at, so that the button can be pressed again after a
    // failure too.
    setIsSending(false);
    if (outcome.kind === "done") return;
    const text = `${taskId} is still blocked: ${outcome.message}`;
    // Asked only after the wait, because the component may have closed in the meantime and a
    // message set in its state would then go unseen.
    if (isOpen()) setProblem(text);
    else notify.error(text);
  };
  return (
    <>
      <Blocker returned={returned} />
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

/** Shows what the agent said it needs, if it was the agent that blocked the task. */
function Blocker({ returned }: { returned: SignalRecord | null }) {
  const said = signalReportQuote(returned);
  // If the newest return reports another state, its words don't explain the blocker and nothing is
  // shown.
  if (!said || normalizeStateForRead(said.state) !== "BLOCKED") return null;
  return (
    <>
      <Chip tone="claim">agent’s own words · unverified</Chip>
      <Quote claim>“{said.quote}”</Quote>
    </>
  );
}
