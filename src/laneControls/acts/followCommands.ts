/**
 * Keeps the operator's notes and reassignments true to the board. Whatever the page shows, each new
 * snapshot can prove that a command was recorded, or end the assignment for which it was begun.
 */
import type { LaneAssignment } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { boardClient } from "../../board/useBoard.js";
import { pendingSteeringForLane, resolveLaneCommandTarget } from "../../lanes/laneAssignments.js";
import { checkAssignmentEpoch, laneCommandOutcome } from "../../lanes/uncertainCommand.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { dropSentDraft, readDraft } from "../../lib/drafts.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { changedMeanwhileText, writtenPlace } from "./afterMove.js";
import type { CommandDraft, CommandPhase } from "./commandLane.js";
import type { LaneAct } from "./laneAct.js";
import { type LanePlace, laneAct, placesOfActs } from "./laneActs.js";
import { laneDrafts } from "./laneDrafts.js";

boardClient.subscribe(({ opsSnapshot }, before) => {
  if (opsSnapshot !== before.opsSnapshot) followCommands();
});

/** Call this after a command too, because the board may have shown it before the answer came. */
export function followCommands(): void {
  const { folderPath, opsSnapshot: ops } = boardClient.getState();
  if (folderPath === null || !ops) return;
  for (const place of placesOfActs("command", folderPath)) {
    const act = laneAct("command", place);
    const phase = act.phase();
    if (phase?.kind === "recorded") {
      if (isShown(phase, place, ops)) act.set(undefined);
    } else if (phase?.kind === "draft" || phase?.kind === "refused") {
      const text = movedText(phase.draft, place, ops);
      if (text) act.set({ kind: "moved", text });
    } else {
      findUncertain(act, ops);
    }
  }
}

function isShown(
  { recordId, intent, assignmentId }: Extract<CommandPhase, { kind: "recorded" }>,
  place: LanePlace,
  ops: OpsSnapshot,
): boolean {
  const now = resolveLaneCommandTarget({ ops, taskId: place.taskId, laneId: place.lane });
  if (now.kind === "unverifiable") return false;
  const assignment = now.kind === "resolved" ? now.assignment : null;
  const steering = assignment ? pendingSteeringForLane(ops, assignment) : [];
  return (
    [...ops.recentLaneCommands, ...steering].some(({ id }) => id === recordId) ||
    (intent === "reassign" && assignment?.assignmentId !== assignmentId)
  );
}

/** Says why a command no longer applies. Null while the assignment is the one that he saw. */
function movedText(
  { intent, requestId, assignment: seen }: CommandDraft,
  place: LanePlace,
  ops: OpsSnapshot,
): string | null {
  const found = resolveLaneCommandTarget({ ops, taskId: place.taskId, laneId: place.lane });
  if (found.kind === "unverifiable") return null;
  const now = found.kind === "resolved" ? found.assignment : null;
  const epoch = checkAssignmentEpoch({
    openedAssignmentId: seen.assignmentId,
    requestId,
    currentAssignmentId: now?.assignmentId,
  });
  if (epoch.kind === "ready") return null;
  if (!now) return epoch.reason;
  const form = laneDrafts[intent];
  const written = readDraft(form, writtenPlace(form, place, ops));
  return changedMeanwhileText(changeOf(seen, now, ops), intent.toUpperCase(), written);
}

function changeOf(seen: LaneAssignment, now: LaneAssignment, ops: OpsSnapshot): string {
  const agent = nameOnBoard(now.agent, ops.agents);
  return now.agent === seen.agent
    ? `${agent} was started on ${now.taskId} again`
    : `${now.taskId} was moved to ${agent}`;
}

/**
 * Looks for a command whose answer was lost. Only a snapshot that was read after the command can
 * prove that it didn't arrive; pass `refreshed` for that.
 */
function findUncertain(act: LaneAct<CommandPhase>, ops: OpsSnapshot, refreshed = false): void {
  const phase = act.phase();
  if (phase?.kind !== "uncertain" && phase?.kind !== "blocked") return;
  const { command, draft, written } = phase;
  const outcome = laneCommandOutcome({ ...command, refreshed }, ops);
  if (outcome.kind === "landed") {
    dropSentDraft(laneDrafts[command.intent], written, command.operatorText);
    act.set(undefined);
  } else if (outcome.kind === "retryable") {
    act.set({ kind: "unlocked", draft });
  } else if (outcome.kind === "blocked" && phase.kind === "uncertain") {
    act.set({ kind: "blocked", command, draft, written, reason: outcome.reason });
  }
}

export const unlockedText =
  "Chain refresh: Verified chain head did not advance; no command record landed. Retry is unlocked.";

/**
 * Reads the record to find the command. Returns null on success, otherwise why it couldn't be read.
 */
export async function refreshCommand(
  act: LaneAct<CommandPhase>,
  boardFolderPath: string,
): Promise<string | null> {
  const bridge = getTavrinBridge();
  if (!bridge) return "No direct verified chain refresh path is available on this surface.";
  try {
    findUncertain(act, await bridge.readOpsSnapshot(boardFolderPath), true);
    return null;
  } catch (error) {
    return plainErrorText(error);
  }
}
