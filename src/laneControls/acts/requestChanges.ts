import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { mayStart, type StartPermit } from "../../dispatch/mayStart.js";
import type { StartRefusal } from "../../dispatch/startRefusal.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./actProgress.js";

/** Undefined if nothing was requested. */
export type ChangesPhase =
  | {
      kind: "draft";
      /** Why nothing was requested yet. The reason is kept as a draft. */
      refusal?: StartRefusal;
    }
  /** The request is being recorded. */
  | { kind: "submitting" }
  /** The agent's new instructions are being written. */
  | { kind: "redispatching" }
  | { kind: "sent"; isNewCopy?: boolean; warning?: string | undefined }
  /** The request is recorded, but the instructions couldn't be written. */
  | { kind: "recorded_only"; reason: string; text: string }
  | { kind: "error"; text: string };

interface ChangesRequest {
  boardFolderPath: string;
  packetPath: string;
  taskId: string;
  /** The agent of the lane. */
  agentId: string;
  workspacePath: string | null;
  /** The agent's copy is gone, so it goes on in a new one. */
  needsNewCopy?: boolean;
}

export const changesSentText = (isNewCopy = false) =>
  `Changes requested. Your reason is saved to the record and written into the agent's new task instructions, for ${isNewCopy ? "a new" : "the same"} isolated copy. No run was started: the agent gets the new instructions the next time it runs this task. Checks from before this request no longer count toward accepting it.`;

/**
 * Sends returned work back: records the request, then writes new instructions for the agent. Whether
 * the agent may get them is asked first. Returns whether the request was recorded. `readBoard` reads the
 * board again.
 */
export async function requestChanges(
  act: LaneAct<ChangesPhase>,
  request: ChangesRequest,
  reason: string,
  readBoard: () => Promise<unknown>,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || isUnderWay(act.phase())) return false;
  act.set({ kind: "submitting" });
  const may = await mayStart(bridge, questionOf(request, true));
  if (!may.ok) {
    const { refusal } = may;
    act.finish({ kind: "draft", ...(refusal && { refusal }) }, refusal?.message ?? "Cancelled.");
    return false;
  }
  const event: PacketEventRequest = {
    boardFolderPath: request.boardFolderPath,
    filePath: request.packetPath,
    taskId: request.taskId,
    state: "IN_PROGRESS",
    action: "request_changes",
    verdict: "Operator requested changes.",
    changeRequestReason: reason,
    agentId: request.agentId,
    ...(request.workspacePath && !request.needsNewCopy && { workspacePath: request.workspacePath }),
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
  await writeInstructions(act, may.permit, request, reason, readBoard, outcome.warning);
  return true;
}

function questionOf(
  { boardFolderPath, taskId, agentId: agent, workspacePath, needsNewCopy }: ChangesRequest,
  isRevision: boolean,
) {
  const copy = needsNewCopy ? null : workspacePath;
  return { steps: ["handOver"], boardFolderPath, taskId, agent, copy, isRevision } as const;
}

/** Tries again after the request was recorded and the instructions weren't. */
export async function repeatInstructions(
  act: LaneAct<ChangesPhase>,
  request: ChangesRequest,
  reason: string,
  readBoard: () => Promise<unknown>,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || isUnderWay(act.phase())) return;
  act.set({ kind: "redispatching" });
  // With the request on the record, the task can be started like any other.
  let asked = request;
  let may = await mayStart(bridge, questionOf(asked, false));
  if (!may.ok && may.refusal?.remedies.some(({ kind }) => kind === "startAgain")) {
    asked = { ...request, needsNewCopy: true };
    may = await mayStart(bridge, questionOf(asked, false));
  }
  if (may.ok) {
    await writeInstructions(act, may.permit, asked, reason, readBoard);
  } else {
    act.set({ kind: "recorded_only", reason, text: notWrittenText(may.refusal?.message ?? "") });
    await readBoard();
  }
}

async function writeInstructions(
  act: LaneAct<ChangesPhase>,
  permit: StartPermit<"handOver">,
  { packetPath: filePath, taskId, needsNewCopy = false }: ChangesRequest,
  reason: string,
  readBoard: () => Promise<unknown>,
  earlierWarning?: string,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge) return;
  act.set({ kind: "redispatching" });
  const outcome = await sendAct(() =>
    dispatchTask(bridge, permit, {
      taskId,
      filePath,
      mode: needsNewCopy ? "execute" : "continue",
      revision: { reason, requestedAt: new Date().toISOString() },
    }),
  );
  // Before that, the page would offer to start the task, which writes the instructions once more.
  await readBoard();
  if (outcome.kind === "done") {
    const warning = [earlierWarning, outcome.warning].filter(Boolean).join(" ") || undefined;
    const sent = { kind: "sent", isNewCopy: needsNewCopy, warning } as const;
    act.finish(sent, changesSentText(needsNewCopy));
  } else {
    const text = notWrittenText(outcome.message);
    act.finish({ kind: "recorded_only", reason, text }, text);
  }
}

function notWrittenText(why: string): string {
  return `Your reason is saved to the record and the task is back in progress, but writing the new task instructions failed: ${why} Write them again, or start the task by hand: either way they will have your reason.`;
}

export function isUnderWay(phase: ChangesPhase | undefined): boolean {
  return phase?.kind === "submitting" || phase?.kind === "redispatching";
}
