/*
 * Decides from the board's event record whether a supervised run may start, and afterwards whether
 * its dispatch is still the newest and its agent still has the task. Each exported check goes
 * through verifiedLanes, which reads the record again and throws unless the chain and the lane
 * commands are valid. The start check then goes from the lane's assignment to its dispatch and
 * compares the claim with that. No result is kept between calls, so an answer holds for the record
 * as it was when read.
 */
import { realpath } from "node:fs/promises";
import path from "node:path";
import { laneControlId } from "../../../common/board/lanes.js";
import { isJsonObject, type JsonObject, textOrEmpty } from "../../../common/lib/json.js";
import type { RunRecord, RunStartInput } from "../../../common/runs/runs.js";
import { samePath } from "../../platform/paths.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { eventPathOf } from "../../record/headRecords.js";
import { isOwnOrder } from "../../record/ownOrders.js";
import { assertCopyIsClosed } from "../../repository/copiesAccess.js";
import { assertMayRunIn } from "../../repository/knownRepositories.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { assertOwnCopy } from "../lanes/copyHolder.js";
import { newestDispatch } from "../lanes/dispatchRecord.js";
import { assertLaneNotHeld } from "../lanes/heldLane.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { laneProjectionFromWalk } from "../lanes/laneProjection.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { packetFileOf } from "../packets/packetPlace.js";

/** The members of a run's start that are checked. */
export type RunDispatchClaim = Pick<
  RunStartInput,
  "boardFolderPath" | "taskId" | "agent" | "workspace" | "packetPath" | "handoffPath" | "mode"
>;

/** The dispatch for which a run works. */
export interface DispatchOfRun {
  /**
   * Equals the assignmentId of the lane, and is what isDispatchCurrent later compares with the
   * newest dispatch.
   */
  dispatchId: string;
  agentId: string;
  /** As the record has it. */
  pin: JsonObject;
}

/**
 * The lane's current dispatch. Refuses a supervised run that doesn't match it: same copy, packet,
 * instruction file and mode. Writes nothing.
 */
export async function assertRunDispatchMatches(run: RunDispatchClaim): Promise<DispatchOfRun> {
  const { boardFolderPath, taskId } = run;
  const current = await currentDispatch(run);
  const pin = current?.dispatch.pin;
  // A dispatch without a pin object is treated like no dispatch, since there would be no recorded
  // copy to compare with.
  if (!current || !isJsonObject(pin)) {
    throw new Error("Prepare a current isolated handoff for this exact agent before running.");
  }
  const { walk, agentId, assignment, dispatch } = current;
  // This comes before the checks on the copy because they look at the recorded path. They say
  // something about the run only once both paths are known to lead to the same folder.
  await assertSamePath("workspace", run.workspace, pin.sandboxWorkspace);
  // The comparison above has already refused a value that isn't an absolute path, so this can't be
  // empty here.
  const copy = textOrEmpty(pin.sandboxWorkspace);
  await assertMayRunIn(copy);
  await assertCopyIsClosed(copy);
  await assertOwnCopy(copy, boardFolderPath);
  if (!isOwnOrder(boardFolderPath, dispatch)) {
    throw new Error(
      `Nothing was run: somebody else wrote the instructions for ${taskId}. Start the task, so that its agent gets yours.`,
    );
  }
  // The packet is found through the assignment, while the instruction file and the mode come from
  // the dispatch record itself.
  const packetPath = await packetFileOf(boardFolderPath, assignment);
  await assertSamePath("packet", run.packetPath, packetPath);
  await assertSamePath("handoff", run.handoffPath, dispatch.inboxPath);
  if (run.mode !== dispatch.mode) {
    throw new Error("Run mode does not match the current dispatch.");
  }
  // Uses the walk in which the dispatch was found, so both answers are about the same state of the
  // record.
  assertLaneNotHeld(laneProjectionFromWalk(walk), taskId, agentId, "supervised run");
  return { dispatchId: assignment.assignmentId, agentId, pin };
}

/**
 * Whether the agent has got no other instructions for the task since this run's. It may have lost the
 * task since: the operator still reads what it did.
 */
export async function isDispatchCurrent(
  run: Pick<RunRecord, "boardFolderPath" | "taskId" | "agent" | "dispatchId">,
): Promise<boolean> {
  const { walk, agentId } = await verifiedLanes(run);
  // Asks for the newest dispatch and not for the lane's assignment. If dispatch-1 went to codex
  // and the task was then given to claude, codex's run is still current; a dispatch-2 to codex
  // ends that. A lane without a dispatch gives false.
  const newest = newestDispatch(walk.chained, run.taskId, agentId);
  return newest !== undefined && newest.id === run.dispatchId;
}

/** Whether the operator has given the task to another agent since. */
export async function hasLostTask(run: RunLane): Promise<boolean> {
  const { lanes, agentId } = await verifiedLanes(run);
  // A record that can't be verified throws before this point, so false never stands for "unknown".
  return lanes.former.has(laneControlId(run.taskId, agentId));
}

type RunLane = Pick<RunDispatchClaim, "boardFolderPath" | "taskId" | "agent">;

/**
 * The order matters: the board path is checked before it is read, and the chain before its
 * commands are evaluated, because those are taken from the chained records.
 */
async function verifiedLanes({ boardFolderPath, agent }: RunLane) {
  assertBoardPathSafe(boardFolderPath);
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath));
  if (!walk.anchorValid) throw new Error("Run requires a verified dispatch chain.");
  const lanes = evaluateLaneCommands(walk.chained);
  if (!lanes.valid) throw new Error("Run assignment authority is unverifiable.");
  return { walk, lanes, agentId: await resolveStableAgentId(boardFolderPath, "", agent) };
}

/**
 * Undefined when the lane has no assignment or when no dispatch of this task has the assignment's
 * id. Type and task are compared too, so another kind of record with the same id isn't taken for
 * the dispatch.
 */
async function currentDispatch(run: RunLane) {
  const { taskId } = run;
  const { walk, lanes, agentId } = await verifiedLanes(run);
  const assignment = lanes.assignments.get(laneControlId(taskId, agentId));
  const dispatch =
    assignment &&
    walk.chained.find(
      (record) =>
        record.type === "dispatch" &&
        record.id === assignment.assignmentId &&
        record.taskId === taskId,
    );
  return dispatch && { walk, agentId, assignment, dispatch };
}

async function assertSamePath(label: string, claimed: unknown, recorded: unknown): Promise<void> {
  // A relative path would depend on the current directory of the process, so it is refused and not
  // resolved. Null and missing values end here too.
  if (!isAbsolutePath(claimed) || !isAbsolutePath(recorded)) {
    throw new Error(`Run ${label} must match the current dispatch.`);
  }
  // Resolving both sides lets a link match its target. Both paths must exist, otherwise the error
  // of realpath, such as ENOENT, reaches the caller.
  if (!samePath(await realpath(claimed), await realpath(recorded))) {
    throw new Error(`Run ${label} does not match the current dispatch.`);
  }
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === "string" && path.isAbsolute(value);
}
