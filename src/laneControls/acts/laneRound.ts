/*
 * Derives each lane's current round from the board snapshot and the run records, and passes it to
 * `followLaneRound`, which compares it with the previous one and drops outdated results. The hook
 * repeats this for a task whenever the snapshot or the runs change.
 */
import { useEffect } from "react";
import { laneControlId } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import { latestDispatchFor, returnIdOf } from "../../lanes/laneRecords.js";
import { runWith } from "../../runs/runRecords.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { followLaneRound, type LaneRound } from "./laneActs.js";

export function laneRoundOf(
  ops: OpsSnapshot,
  runs: readonly RunRecord[] | null,
  taskId: string,
  agent: string,
): LaneRound {
  const dispatch = latestDispatchFor(ops, taskId, agent);
  const laneId = laneControlId(taskId, agent);
  // An assignment whose id equals its `reassignRecordId` doesn't count, so the round then has no
  // instructions even if an earlier dispatch is found.
  const isFollowed = ops.laneAssignments.some(
    (lane) => lane.laneId === laneId && lane.assignmentId !== lane.reassignRecordId,
  );
  const run = runWith(dispatch, runs, { taskId, agent });
  return {
    returned: returnIdOf(ops, taskId, agent),
    instructions: (isFollowed && dispatch?.inboxPath) || null,
    runId: run?.runId ?? null,
    isAtWork: run !== undefined && isLiveStatus(run.status),
    workspacePath: textOrEmpty(dispatch?.pin?.sandboxWorkspace) || null,
  };
}

/** Removes outdated results of acts on a task while its controls are on screen. */
export function useLaneRounds(
  ops: OpsSnapshot | null,
  boardFolderPath: string,
  taskId: string,
): void {
  const runs = useBoardRuns();
  useEffect(() => {
    if (!ops) return;
    // Former agents get the same `agent` field as current ones, so that results on a lane that
    // lost the task are followed too.
    const former = ops.formerAssignees.map((lane) => ({ ...lane, agent: lane.formerAgent }));
    for (const lane of [...ops.laneAssignments, ...former]) {
      if (lane.taskId !== taskId) continue;
      const place = { boardFolderPath, taskId, lane: laneControlId(taskId, lane.agent) };
      followLaneRound(place, laneRoundOf(ops, runs, taskId, lane.agent));
    }
  }, [ops, runs, boardFolderPath, taskId]);
}
