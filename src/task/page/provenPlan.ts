/*
 * Works out a project's plan anew from present facts. `useProvenPlan` gathers the board reading,
 * the packets and the operator's marks, and `provenPlan` reduces them to booleans per lane and per
 * task for `deriveProofGates`. The marks make a loop: `noteReconciled` stores an anchor built from
 * the reading of that moment, and `proofOfLane` builds another from the current reading and
 * compares the two. A mark therefore counts only while both anchors match, and nothing here has to
 * clear it.
 */
import { useMemo } from "react";
import { isAcceptedStage } from "../../../common/board/standing.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { useBoard } from "../../board/useBoard.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import type { CrewLaneStatus, ProjectPlan, ProjectRecord } from "../../project/projectRecord.js";
import {
  deriveProofGates,
  type LaneProofFacts,
  type TaskProofFacts,
} from "../../project/proofGates.js";
import { type BoardRead, crewLaneKey } from "../laneEvidence.js";
import { type ReturnAnchorEntry, returnAnchorMatches } from "../returnAnchor.js";
import {
  type TaskPageState,
  type TaskPageStore,
  useBoardRead,
  useTaskPage,
} from "./taskPageStore.js";

/**
 * Says which parts of a project's plan are proven, by the board's record and by the operator's
 * actions on this page.
 */

/**
 * Remembers that a return was compared with its changes, which isn't recorded. This applies only to
 * that return.
 */
export function noteReconciled(page: TaskPageStore, laneKey: string): void {
  const { boardRead, reconciled } = page.getState();
  const anchor = anchorOf(boardRead, laneKey);
  // The record is copied, not changed in place, because `useProvenPlan` recomputes only when
  // `reconciled` is a new object. A second mark on a lane replaces the first.
  if (anchor) page.setState({ reconciled: { ...reconciled, [laneKey]: anchor } });
}

/** Null if the record doesn't show which return an action would belong to. */
function anchorOf(read: BoardRead | null, laneKey: string): ReturnAnchorEntry | null {
  const lane = read?.lanes[laneKey];
  if (!read || !lane?.returnAnchor || !lane.pin) return null;
  const { returnAnchor, pin } = lane;
  const { workspacePath, packetPath, dispatchId } = pin;
  // These two belong to the reading, not to the lane, so the same lane key under another board
  // folder or source gives a different anchor.
  const { boardFolderPath, sourceIdentity } = read;
  return { returnAnchor, boardFolderPath, workspacePath, packetPath, dispatchId, sourceIdentity };
}

export function provenPlan(
  project: ProjectRecord,
  read: BoardRead | null,
  reconciled: TaskPageState["reconciled"],
  packets: ReadonlyMap<string, PacketRecord>,
): ProjectPlan | undefined {
  const { plan, crewStatus = [], isDogfood, source } = project;
  if (!plan || isDogfood) return plan;
  // Lanes without a task drop out, and the set keeps a shared task from being judged twice: lanes
  // on A, A and none give just A.
  const taskIds = new Set(crewStatus.flatMap(({ taskId }) => taskId ?? []));
  return deriveProofGates(plan, {
    lanes: crewStatus.map((lane) => proofOfLane(lane, read, reconciled)),
    tasks: [...taskIds].map((taskId) => proofOfTask(taskId, read, packets)),
    promotionAvailable: source?.kind === "repo",
  });
}

function proofOfLane(
  lane: CrewLaneStatus,
  read: BoardRead | null,
  reconciled: TaskPageState["reconciled"],
): LaneProofFacts {
  // A null key makes all four facts false, even if the lane's status is "returned". With a key,
  // `returned` comes from the project's own record and can hold without a board reading; passed
  // checks and reconciliation can't.
  const key = crewLaneKey(lane);
  const anchor = key === null ? null : anchorOf(read, key);
  return {
    taskBacked: key !== null,
    returned: key !== null && lane.status === "returned",
    checksPassed: key !== null && read?.lanes[key]?.state.kind === "passed",
    reconciled: key !== null && anchor !== null && returnAnchorMatches(reconciled[key], anchor),
  };
}

function proofOfTask(
  taskId: string,
  read: BoardRead | null,
  packets: ReadonlyMap<string, PacketRecord>,
): TaskProofFacts {
  const { ops = null, runs = null } = read ?? {};
  // A task without a packet still gets a standing, worked out from "UNKNOWN".
  const state = packets.get(taskId)?.state ?? "UNKNOWN";
  const { stage } = standingOnBoard({ ops, taskId, state, runs });
  return { accepted: isAcceptedStage(stage), merged: stage === "merged" };
}

/** The plan, with its conditions updated from the agents' current returns. */
export function useProvenPlan(project: ProjectRecord): ProjectPlan | undefined {
  const read = useBoardRead(project);
  const packets = useBoard((board) => board.packetsById);
  const reconciled = useTaskPage((state) => state.reconciled);
  return useMemo(
    () => provenPlan(project, read, reconciled, packets),
    [project, read, reconciled, packets],
  );
}
