/*
 * Hands a task to the owner named in its row and reports how that went. A refusal stays beside the
 * button, while a warning or a success goes out as a notification.
 */
import { useState } from "react";
import { boardClient } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { dispatchPacket } from "../dispatch/guardedDispatch.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { clipOneLine } from "../lib/shortTexts.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";

/**
 * Limits the name on the button. The full name stays in its tooltip.
 */
const OWNER_CHARS = 20;

/** Sends a task to the agent named in its packet, if the operator's rules allow it. */
export function SendToOwner({ row }: { row: LedgerRow }) {
  const { taskId, packetPath, owner, ownerName } = row;
  const [isSending, setIsSending] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  useEffectOnTurn(!row.lane.held, () => setRefusal(null));
  // There is nobody to send it to. The hooks above must run first.
  if (owner === "unassigned") return null;
  const send = async () => {
    setIsSending(true);
    setRefusal(null);
    // Read at the moment of the press, not when the row was drawn, so it is the hash the board
    // holds now. It is undefined if the packet or its hash is missing.
    const expectedHash = boardClient.getState().packetsById.get(taskId)?.fileHash ?? undefined;
    const outcome = await sendAct(() =>
      dispatchPacket({ taskId, filePath: packetPath, agent: owner, expectedHash }),
    );
    setIsSending(false);
    // A warning takes the place of the success message, so one press gives one report.
    if (outcome.kind !== "done") setRefusal(outcome.message);
    else if (outcome.warning) notify.warning(outcome.warning);
    else notify.success(`${taskId} was handed to ${outcome.answer.agent}.`);
  };
  return (
    <>
      {refusal && (
        <p className="alarm refusal" role="alert">
          {refusal}
        </p>
      )}
      <div className="aside">
        <Button small busy={isSending} title={`Send to ${ownerName}`} onClick={send}>
          {isSending ? "Sending…" : `Send to ${clipOneLine(ownerName, OWNER_CHARS)}`}
        </Button>
      </div>
    </>
  );
}
