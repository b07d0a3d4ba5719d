/**
 * Keeps what the operator did with a lane true to the board. Whatever the page shows, each new
 * snapshot can prove that an act was recorded, or end the assignment for which a dialog was opened.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { boardClient } from "../../board/useBoard.js";
import { pendingSteeringForLane, resolveLaneCommandTarget } from "../../lanes/laneAssignments.js";
import { checkAssignmentEpoch, laneCommandOutcome } from "../../lanes/uncertainCommand.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { dropSentDraft } from "../../lib/drafts.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { LaneAct } from "./actProgress.js";
import type { CommandPhase } from "./commandLane.js";
import type { HoldPhase } from "./holdLane.js";
import { closeOtherForms, type LanePlace, laneAct, placesOfActs } from "./laneActs.js";
import { changeDialog, type LaneDialog, openDialog } from "./laneDialog.js";
import { laneDrafts } from "./laneDraftForms.js";

boardClient.subscribe(({ opsSnapshot }, before) => {
  if (opsSnapshot !== before.opsSnapshot) followCommands();
});

/** Call this after an act too, because the board may have shown it before the answer came. */
export function followCommands(): void {
  const { folderPath, opsSnapshot: ops } = boardClient.getState();
  if (folderPath === null || !ops) return;
  for (const place of placesOfActs("hold", folderPath)) {
    const act = laneAct("hold", place);
    const phase = act.phase();
    if (phase && isHoldShown(phase, place, ops)) act.set(undefined);
  }
  for (const place of placesOfActs("command", folderPath)) {
    const act = laneAct("command", place);
    const phase = act.phase();
    if (phase?.kind !== "recorded") findUncertain(act, ops);
    else if (isShown(phase, place, ops)) {
      act.set(undefined);
      if (phase.intent === "reassign") closeOtherForms(phase.intent, place);
    }
  }
  const dialog = openDialog();
  const problem = dialog && !dialog.isSending && movedText(dialog, ops);
  if (problem) changeDialog({ problem, isOver: true });
}

function isHoldShown({ mode, recordId }: HoldPhase, { lane }: LanePlace, ops: OpsSnapshot) {
  if (ops.laneControlIntegrity !== "verified") return false;
  const isHeld = ops.heldLanes.some(({ laneId }) => laneId === lane);
  return (
    isHeld === (mode !== "release") || ops.recentLaneControls.some(({ id }) => id === recordId)
  );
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

/** Says why what he writes can't be recorded any more. Null while the lane is the one that he saw. */
function movedText(dialog: LaneDialog, ops: OpsSnapshot): string | null {
  const { taskId, laneId } = dialog.target;
  const found = resolveLaneCommandTarget({ ops, taskId, laneId });
  if (found.kind === "unverifiable") return null;
  const now = found.kind === "resolved" ? found.assignment : null;
  if ("assignment" in dialog) {
    const { assignment: seen, requestId } = dialog;
    const epoch = checkAssignmentEpoch({
      openedAssignmentId: seen.assignmentId,
      requestId,
      currentAssignmentId: now?.assignmentId,
    });
    if (epoch.kind === "ready") return null;
    if (!now) return epoch.reason;
  } else if (dialog.verb !== "hold" || !now || now.laneId === laneId) {
    // A hold outlasts the assignment, so it can always be released.
    return null;
  }
  const agent = nameOnBoard(now.agent, ops.agents);
  const change =
    now.laneId === laneId
      ? `${agent} was started on ${taskId} again`
      : `${taskId} was moved to ${agent}`;
  return `${change} meanwhile. Nothing was recorded. Your words are kept: press ${dialog.verb.toUpperCase()} again.`;
}

/**
 * Looks for a command whose answer was lost. Only a snapshot that was read after the command can
 * prove that it didn't arrive; pass `refreshed` for that.
 */
function findUncertain(act: LaneAct<CommandPhase>, ops: OpsSnapshot, refreshed = false): void {
  const phase = act.phase();
  if (phase?.kind !== "uncertain" && phase?.kind !== "blocked") return;
  const { command, written } = phase;
  const outcome = laneCommandOutcome({ ...command, refreshed }, ops);
  if (outcome.kind === "landed") {
    dropSentDraft(laneDrafts[command.intent], written, command.operatorText);
    act.set(undefined);
  } else if (outcome.kind === "retryable") {
    act.set({ kind: "unlocked", command });
  } else if (outcome.kind === "blocked" && phase.kind === "uncertain") {
    act.set({ kind: "blocked", command, written, reason: outcome.reason });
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
