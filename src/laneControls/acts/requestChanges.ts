import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./laneAct.js";

/** Undefined if nothing was requested. */
export type ChangesPhase =
  | { kind: "draft" }
  /** The request is being recorded. */
  | { kind: "submitting" }
  /** The agent's new instructions are being written. */
  | { kind: "redispatching" }
  | { kind: "sent"; warning?: string | undefined }
  /** The request is recorded, but the instructions couldn't be written. */
  | { kind: "recorded_only"; reason: string; text: string }
  | { kind: "error"; text: string };

interface ChangesRequest {
  boardFolderPath: string;
  packetPath: string;
  taskId: string;
  /** The agent of the lane. */
  agentId: string;
  /** The agent's name on the board. */
  agent: string;
  workspacePath: string | null;
}

export const changesSentText =
  "Changes requested. Your reason is saved to the record and written into the agent's new task instructions, for the same isolated copy. No run was started: the agent gets the new instructions the next time it runs this task. Checks from before this request no longer count toward accepting it.";

/**
 * Sends returned work back: records the request, then writes new instructions for the agent.
 * Returns whether the request was recorded.
 */
export async function requestChanges(
  act: LaneAct<ChangesPhase>,
  request: ChangesRequest,
  reason: string,
  onRequested: () => void,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || isUnderWay(act.phase())) return false;
  act.set({ kind: "submitting" });
  const event: PacketEventRequest = {
    boardFolderPath: request.boardFolderPath,
    filePath: request.packetPath,
    taskId: request.taskId,
    state: "IN_PROGRESS",
    action: "request_changes",
    verdict: "Operator requested changes.",
    changeRequestReason: reason,
    agentId: request.agentId,
    ...(request.workspacePath && { workspacePath: request.workspacePath }),
  };
  const outcome = await sendAct(() => bridge.appendPacketEvent(event));
  if (outcome.kind !== "done") {
    const why = outcome.code
      ? refusedText(outcome)
      : `${sentenceText(outcome.message)} Ostrand can't tell whether your reason was saved to the record or the task was sent back. Check the task's state and the record before trying again.`;
    const text = `Request changes did not complete: ${why}`;
    act.finish({ kind: "error", text }, text);
    return false;
  }
  await writeInstructions(act, request, reason, onRequested, outcome.warning);
  return true;
}

/** Writes only the instructions, also to try again after a failure. */
export async function writeInstructions(
  act: LaneAct<ChangesPhase>,
  { boardFolderPath, packetPath, taskId, agent, agentId }: ChangesRequest,
  reason: string,
  onRequested: () => void,
  earlierWarning?: string,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "redispatching") return;
  act.set({ kind: "redispatching" });
  const outcome = await sendAct(() =>
    dispatchTask(bridge, {
      boardFolderPath,
      filePath: packetPath,
      taskId,
      agent,
      agentId,
      mode: "continue",
      revision: { reason, requestedAt: new Date().toISOString() },
    }),
  );
  if (outcome.kind === "done") {
    const warning = [earlierWarning, outcome.warning].filter(Boolean).join(" ") || undefined;
    act.finish({ kind: "sent", warning }, changesSentText);
  } else {
    const text = `Your reason is saved to the record and the task is back in progress, but writing the new task instructions failed: ${outcome.message} Start the task again by hand; the reason will not be added to a manual start automatically.`;
    act.finish({ kind: "recorded_only", reason, text }, text);
  }
  onRequested();
}

export function isUnderWay(phase: ChangesPhase | undefined): boolean {
  return phase?.kind === "submitting" || phase?.kind === "redispatching";
}
