/*
 * Offers a button that hands a task to the agent its packet names, and shows a refusal in place.
 * Nothing is rendered unless the standing allows that agent a start and both a bridge and a board
 * folder exist. A click goes through attemptStart, whose callback gives dispatchPacket its permit;
 * the outcome ends either in the refusal state or in a notification.
 */
import { useState } from "react";
import { actsFor } from "../../common/board/standing.js";
import { boardClient } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { attemptStart } from "../dispatch/attemptStart.js";
import { dispatchPacket } from "../dispatch/screenedDispatch.js";
import type { StartRefusal } from "../dispatch/startRefusal.js";
import { StartRefusalNote } from "../laneControls/StartRefusalNote.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { clipOneLine } from "../lib/shortTexts.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";

/**
 * Limits just the text on the button; its title keeps the full name.
 */
const OWNER_CHARS = 20;

/** Sends a task to the agent named in its packet, if the operator's rules allow it. */
export function SendToOwner({ row }: { row: LedgerRow }) {
  const { taskId, packetPath, owner, ownerName } = row;
  const [isSending, setIsSending] = useState(false);
  const [refusal, setRefusal] = useState<StartRefusal | null>(null);
  useEffectOnTurn(!row.lane.held, () => setRefusal(null));
  // The early returns come after the hooks, since React needs the same hooks in the same order on
  // each render.
  if (owner === "unassigned" || !actsFor(row.standing, owner).includes("start")) return null;
  const bridge = getTavrinBridge();
  const { folderPath: boardFolderPath, packetsById } = boardClient.getState();
  if (!bridge || !boardFolderPath) return null;
  const send = async () => {
    setIsSending(true);
    setRefusal(null);
    // The hash is that of the packet at the last render, not at the click. A missing packet or
    // hash gives undefined.
    const expectedHash = packetsById.get(taskId)?.fileHash ?? undefined;
    const question = { boardFolderPath, taskId, agent: owner };
    const outcome = await attemptStart(bridge, { ...question, steps: ["handOver"] }, (permit) =>
      dispatchPacket(permit, { taskId, filePath: packetPath, expectedHash }),
    );
    setIsSending(false);
    // An uncertain outcome is wrapped as a refusal without remedies, so its message stays beside
    // the button. A warning replaces the success message.
    if (outcome.kind === "refused") setRefusal(outcome.refusal);
    else if (outcome.kind === "uncertain") setRefusal({ message: outcome.message, remedies: [] });
    else if (outcome.warning) notify.warning(outcome.warning);
    else notify.success(`${taskId} was handed to ${outcome.answer.agent}.`);
  };
  return (
    <>
      {refusal && (
        <div className="refusal stack">
          <StartRefusalNote
            {...{ refusal, boardFolderPath }}
            agentId={owner}
            onChange={setRefusal}
            onRetry={send}
          />
        </div>
      )}
      <div className="aside">
        <Button small busy={isSending} title={`Send to ${ownerName}`} onClick={send}>
          {isSending ? "Sending…" : `Send to ${clipOneLine(ownerName, OWNER_CHARS)}`}
        </Button>
      </div>
    </>
  );
}
