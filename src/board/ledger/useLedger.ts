/*
 * Turns the open board's packets, its read model and the runs seen on this computer into the
 * grouped rows of the ledger. The read model is first reduced to facts by task. These are then
 * joined with the packets, the newest run of each task and the current time. The two steps are
 * memoized separately, so a tick of the clock regroups the rows without deriving the facts again.
 */
import { useMemo } from "react";
import type { HeldLane } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { reassignedTaskIds, taskAssignmentSummaries } from "../../lanes/laneAssignments.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";
import { useNow } from "../../lib/useNow.js";
import { latestRunByTask } from "../../runs/normalizedRun.js";
import type { PacketRecord } from "../packetRecord.js";
import { useBoard } from "../useBoard.js";
import { groupLedgerRows } from "./ledger.js";
import type { Ledger, LedgerInputs } from "./ledgerRow.js";
import { overrideAcceptedTaskIds } from "./overrides.js";

export interface SeenRuns {
  runRecords: readonly RunRecord[];
  /** Until the list was read, nobody can say that a task has no run. */
  runListObserved: boolean;
}

/** The open board's tasks by whose move they are. */
export function useLedger({ runRecords, runListObserved }: SeenRuns): Ledger {
  const packets = useBoard(({ packets }) => packets);
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const folderPath = useBoard(({ folderPath }) => folderPath);
  // Reports of agents grow old without anything else changing.
  const nowMs = useNow();
  const facts = useMemo(() => ledgerFacts(ops, packets), [ops, packets]);
  return useMemo(() => {
    // An unread list is passed as null and not as an empty array, because an empty list would say
    // that no task has a run.
    const runsByTask = latestRunByTask(runListObserved ? runRecords : null, folderPath);
    const runSnapshotComplete = runsByTask !== undefined;
    return groupLedgerRows({ ...facts, packets, runsByTask, runSnapshotComplete, nowMs });
  }, [facts, packets, runRecords, runListObserved, folderPath, nowMs]);
}

type LedgerFacts = Pick<
  LedgerInputs,
  | "heldByTask"
  | "laneControlIntegrity"
  | "needsOperatorTaskIds"
  | "overrideAcceptedTaskIds"
  | "agentReportChains"
>;

/** What the read model says of each task, found once for all rows. */
export function ledgerFacts(
  ops: OpsSnapshot | null,
  packets: readonly PacketRecord[],
): LedgerFacts {
  return {
    laneControlIntegrity: ops?.laneControlIntegrity,
    heldByTask: heldByTask(ops),
    needsOperatorTaskIds: reassignedTaskIds(ops),
    overrideAcceptedTaskIds: overrideAcceptedTaskIds(ops),
    agentReportChains: taskAssignmentSummaries(ops, packets),
  };
}

function heldByTask(ops: OpsSnapshot | null): ReadonlyMap<string, readonly HeldLane[]> {
  const held = new Map<string, HeldLane[]>();
  // Unless the integrity is verified, which it can't be when ops is null, the map stays empty and
  // no task counts as held.
  if (ops?.laneControlIntegrity !== "verified") return held;
  for (const lane of ops.heldLanes) {
    const taskId = normalizeTaskId(lane.taskId);
    // Several lanes can hold one task, so lanes whose ids normalize to the same text share one
    // entry, in the order of the read model.
    held.set(taskId, [...(held.get(taskId) ?? []), lane]);
  }
  return held;
}
