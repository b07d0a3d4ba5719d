import { useMemo } from "react";
import { acceptedStates } from "../../../common/board/packet/states.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { useBoard } from "../../board/useBoard.js";
import { laneTargetsForTask } from "../../lanes/laneAssignments.js";
import { laneLandedAt } from "../../lanes/laneRecords.js";
import { type BoardRead, crewLaneKey } from "../laneEvidence.js";
import type { CrewLaneStatus, ProjectPlan, ProjectRecord } from "../project/projectRecord.js";
import { deriveProofGates, type LaneProofFacts } from "../proofGates.js";
import { type ReturnAnchorEntry, returnAnchorMatches } from "../returnAnchor.js";
import {
  type TaskPageState,
  type TaskPageStore,
  useBoardRead,
  useTaskPage,
} from "./taskPageStore.js";

/**
 * What the operator did with the agents' returns, and what of the plan is proven by it. Each act
 * belongs to the return that was there: after another one it no longer counts.
 */

type LaneAct = "accepted" | "promoted" | "reconciled";

export function noteLaneAct(page: TaskPageStore, act: LaneAct, laneKey: string): void {
  const { boardRead, [act]: noted } = page.getState();
  const anchor = anchorOf(boardRead, laneKey);
  if (anchor) page.setState({ [act]: { ...noted, [laneKey]: anchor } });
}

/** Null while the record doesn't show to which return an act would belong. */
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
  acts: Pick<TaskPageState, LaneAct>,
  packets: ReadonlyMap<string, PacketRecord>,
): ProjectPlan | undefined {
  const { plan, crewStatus = [], isDogfood, source } = project;
  if (!plan || isDogfood) return plan;
  return deriveProofGates(plan, {
    lanes: crewStatus.map((lane) => proofOf(lane, read, acts, packets)),
    promotionAvailable: source?.kind === "repo",
  });
}

function proofOf(
  lane: CrewLaneStatus,
  read: BoardRead | null,
  acts: Pick<TaskPageState, LaneAct>,
  packets: ReadonlyMap<string, PacketRecord>,
): LaneProofFacts {
  const key = crewLaneKey(lane);
  const returned = key !== null && lane.status === "returned";
  const anchor = key === null ? null : anchorOf(read, key);
  const did = (act: LaneAct) =>
    returned && anchor !== null && returnAnchorMatches(acts[act][key], anchor);
  return {
    id: key ?? `${lane.id}::undispatched`,
    taskBacked: key !== null,
    returned,
    checksPassed: returned && read?.lanes[key]?.state.kind === "passed",
    acceptanceRecorded: did("accepted") || (returned && isAcceptedAlone(lane, read, packets)),
    promotionChainRecorded: did("promoted") || (returned && hasLanded(lane, read)),
    reconciliationAvailable: did("reconciled"),
  };
}

/** Merged from another page, or before this one was opened. */
function hasLanded({ id, taskId }: CrewLaneStatus, read: BoardRead | null): boolean {
  return Boolean(read && taskId && laneLandedAt(read.ops, taskId, id) !== null);
}

/** A task's State speaks of all its lanes: only where there is one does it say whose work was taken. */
function isAcceptedAlone(
  { taskId = "" }: CrewLaneStatus,
  read: BoardRead | null,
  packets: ReadonlyMap<string, PacketRecord>,
): boolean {
  const packet = packets.get(taskId.toUpperCase());
  return (
    read !== null &&
    packet !== undefined &&
    acceptedStates.has(packet.state) &&
    laneTargetsForTask(read.ops, taskId, packet.filePath).length === 1
  );
}

/** The plan with its gates as the agents' returns stand now. */
export function useProvenPlan(project: ProjectRecord): ProjectPlan | undefined {
  const read = useBoardRead(project);
  const packets = useBoard((board) => board.packetsById);
  const accepted = useTaskPage((state) => state.accepted);
  const promoted = useTaskPage((state) => state.promoted);
  const reconciled = useTaskPage((state) => state.reconciled);
  return useMemo(
    () => provenPlan(project, read, { accepted, promoted, reconciled }, packets),
    [project, read, accepted, promoted, reconciled, packets],
  );
}
