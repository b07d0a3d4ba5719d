import { useMemo } from "react";
import { createStore, useStore } from "zustand";
import { isAcceptedStage } from "../../../common/board/standing.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { useBoard } from "../../board/useBoard.js";
import { acceptedWork, isOnlyReviewed } from "../../lanes/acceptedWork.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import type { CrewLaneStatus, ProjectPlan, ProjectRecord } from "../../project/projectRecord.js";
import {
  deriveProofGates,
  type LaneProofFacts,
  type TaskProofFacts,
} from "../../project/proofGates.js";
import { type BoardRead, crewLaneKey } from "./laneEvidence.js";
import { type ReturnAnchorEntry, returnAnchorMatches } from "./returnAnchor.js";
import { useBoardRead } from "./taskPageStore.js";

/**
 * Says which parts of a project's plan are proven, by the board's record and by the operator's
 * actions on the task's page.
 */

/**
 * The returns that were compared with their changes, which isn't recorded. The operator paid for
 * that, so they are kept when he leaves the page.
 */
export const reconciledReturns = createStore<readonly ReturnAnchorEntry[]>()(() => []);

/** Call this with what had been read when the comparison began: it is about that return only. */
export function noteReconciled(read: BoardRead, laneKey: string): void {
  const anchor = anchorOf(read, laneKey);
  if (anchor) reconciledReturns.setState((all) => [...all, anchor], true);
}

/** Null if the record doesn't show which return an action would belong to. */
function anchorOf(read: BoardRead | null, laneKey: string): ReturnAnchorEntry | null {
  const lane = read?.lanes[laneKey];
  if (!read || !lane?.returnAnchor || !lane.pin) return null;
  const { returnAnchor, pin } = lane;
  const { workspacePath, packetPath, dispatchId } = pin;
  const { boardFolderPath, sourceIdentity } = read;
  return { returnAnchor, boardFolderPath, workspacePath, packetPath, dispatchId, sourceIdentity };
}

export function provenPlan(
  project: ProjectRecord,
  read: BoardRead | null,
  reconciled: readonly ReturnAnchorEntry[],
  packets: ReadonlyMap<string, PacketRecord>,
): ProjectPlan | undefined {
  const { plan, crewStatus = [], isDogfood, source } = project;
  if (!plan || isDogfood) return plan;
  const taskIds = new Set(crewStatus.flatMap(({ taskId }) => taskId ?? []));
  return deriveProofGates(plan, {
    lanes: crewStatus.map((lane) => proofOfLane(lane, read, reconciled)),
    tasks: [...taskIds].map((taskId) => proofOfTask(taskId, read, packets)),
    promotionAvailable:
      source?.kind === "repo" || Object.values(read?.lanes ?? {}).some(({ pin }) => pin !== null),
  });
}

function proofOfLane(
  lane: CrewLaneStatus,
  read: BoardRead | null,
  reconciled: readonly ReturnAnchorEntry[],
): LaneProofFacts {
  const key = crewLaneKey(lane);
  const anchor = key === null ? null : anchorOf(read, key);
  return {
    taskBacked: key !== null,
    returned: key !== null && lane.status === "returned",
    checksPassed: key !== null && read?.lanes[key]?.state.kind === "passed",
    reconciled: anchor !== null && reconciled.some((each) => returnAnchorMatches(each, anchor)),
  };
}

function proofOfTask(
  taskId: string,
  read: BoardRead | null,
  packets: ReadonlyMap<string, PacketRecord>,
): TaskProofFacts {
  const { ops = null, runs = null } = read ?? {};
  const state = packets.get(taskId)?.state ?? "UNKNOWN";
  const task = standingOnBoard({ ops, taskId, state, runs });
  // Another agent can still be working on it, or wait with the work itself behind an accepted review.
  const lanes = isOnlyReviewed(acceptedWork(ops, taskId)) ? [] : task.lanes;
  const stage = [task, ...lanes].map((lane) => lane.stage).find(isAcceptedStage);
  return { accepted: stage !== undefined, merged: stage === "merged" };
}

/** The plan, with its conditions updated from the agents' current returns. */
export function useProvenPlan(project: ProjectRecord): ProjectPlan | undefined {
  const read = useBoardRead(project);
  const packets = useBoard((board) => board.packetsById);
  const reconciled = useStore(reconciledReturns);
  return useMemo(
    () => provenPlan(project, read, reconciled, packets),
    [project, read, reconciled, packets],
  );
}
