import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import { laneOf } from "../../../common/board/standing.js";
import { boardClient } from "../../board/useBoard.js";
import { resolveLaneCommandTarget } from "../../lanes/laneAssignments.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import { dropSentDraft, readDraft } from "../../lib/drafts.js";
import { sendAct } from "../../lib/sendAct.js";
import { runStore } from "../../runs/useRuns.js";
import type { LaneAct } from "./actProgress.js";
import { commandTexts } from "./commandLane.js";
import { draftPlace, laneDrafts } from "./laneDraftForms.js";
import { unblockEvent } from "./resumeTask.js";

/** Undefined unless an answer is being sent, or couldn't be. */
export type AnswerPhase =
  | { kind: "submitting"; sending: Promise<unknown> }
  /** A second try with the same text has the same id, so that each answer is recorded once. */
  | { kind: "failed"; message: string; text: string; requestId: string };

interface StoppedAgent {
  boardFolderPath: string;
  taskId: string;
  packetPath: string;
  agentId: string;
}

/**
 * Records what the operator has written to an agent that stopped, for its next run. Returns false if
 * that failed, and true also if he has written nothing.
 */
export async function answerAgent(
  act: LaneAct<AnswerPhase>,
  agent: StoppedAgent,
): Promise<boolean> {
  const before = act.phase();
  if (before?.kind === "submitting") {
    // A press on the next step, which is offered before the answer counts as sent, waits for it.
    await before.sending;
    return await answerAgent(act, agent);
  }
  const { boardFolderPath, taskId, packetPath, agentId } = agent;
  const { opsSnapshot: ops, packetsById, appendPacketEvent } = boardClient.getState();
  const state = packetsById.get(taskId)?.state ?? "UNKNOWN";
  const standing = standingOnBoard({ ops, taskId, state, runs: runStore.getState().boardRuns });
  const { awaitsAnswer, asksOperator } = laneOf(standing, agentId) ?? {};
  const lane = resolveLaneCommandTarget({ ops, taskId, agentId, packetPath });
  const written = draftPlace({ boardFolderPath, lane: laneControlId(taskId, agentId) });
  const text = readDraft(laneDrafts.answer, written);
  if (!awaitsAnswer || lane.kind !== "resolved" || text.trim() === "") return true;

  const requestId = before?.text === text ? before.requestId : crypto.randomUUID();
  const { action, verdict } = commandTexts.steer;
  const sending = sendAct(async () => {
    const answer = await appendPacketEvent({
      ...{ filePath: packetPath, taskId, action, verdict, steeringNote: text },
      agentId: safeAgentSlug(agentId),
      laneCommandAssignmentId: lane.assignment.assignmentId,
      laneCommandRequestId: requestId,
    });
    // Its question has blocked the task.
    if (asksOperator) await appendPacketEvent(unblockEvent({ ...standing, taskId, packetPath }));
    return answer;
  });
  act.set({ kind: "submitting", sending });
  const outcome = await sending;
  if (outcome.kind === "done") {
    dropSentDraft(laneDrafts.answer, written, text);
    act.set(undefined);
    return true;
  }
  const { message } = outcome;
  act.finish({ kind: "failed", message, text, requestId }, message);
  return false;
}
