/*
 * Feeds the ledger from the board store, the list of runs and the clock. ledgerFacts turns the
 * snapshot into lookups by task, and groupLedgerRows combines these with packets, runs and time
 * into the grouped rows. The work is memoized in two steps, so that a tick of the clock regroups
 * the rows without extracting the facts again.
 */
import { useMemo } from "react";
import type { HeldLane } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { factsByTask } from "../../../common/board/standing.js";
import { addTo } from "../../../common/lib/groups.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { useBoard } from "../../board/useBoard.js";
import { useNow } from "../../lib/useNow.js";
import { runsByTask } from "../../runs/runRecords.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { taskAssignmentSummaries } from "../laneAssignments.js";
import { normalizeTaskId } from "../laneTarget.js";
import { lostReturns, reassignedTaskIds } from "../lostReturns.js";
import { returnStep } from "../returnStep.js";
import { groupLedgerRows } from "./ledger.js";
import type { Ledger, LedgerInputs } from "./ledgerRow.js";
import { overrideAcceptedTaskIds } from "./overrides.js";

/** The tasks of the open board, grouped by who has to act next. */
export function useLedger(): Ledger {
  const packets = useBoard(({ packets }) => packets);
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const runs = useBoardRuns();
  // An agent's report gets outdated even if nothing else changes.
  const nowMs = useNow();
  // Must not depend on nowMs or runs, or the whole snapshot would be processed again whenever
  // either changes.
  const facts = useMemo(() => ledgerFacts(ops, packets), [ops, packets]);
  return useMemo(() => {
    // While runs is missing, known is too, and spreading it adds no keys. The rows can then tell
    // "not read yet" from "read, and the task has no run", a difference that runForTask and
    // ledgerState rely on.
    const known = runs && { runsByTask: runsByTask(runs), runSnapshotComplete: true };
    return groupLedgerRows({ ...facts, ...known, packets, nowMs });
  }, [facts, packets, runs, nowMs]);
}

type LedgerFacts = Pick<
  LedgerInputs,
  | "heldByTask"
  | "laneControlIntegrity"
  | "needsOperatorTaskIds"
  | "lostReturnsOf"
  | "overrideAcceptedTaskIds"
  | "factsOf"
  | "returnStepOf"
  | "agentReportChains"
  | "agents"
  | "taskTimes"
>;

/** Extracts what the snapshot says about each task, once for all rows. */
export function ledgerFacts(
  ops: OpsSnapshot | null,
  packets: readonly PacketRecord[],
): LedgerFacts {
  // Also works before there is a snapshot: laneControlIntegrity is then undefined, which counts as
  // not verified.
  return {
    laneControlIntegrity: ops?.laneControlIntegrity,
    heldByTask: heldByTask(ops),
    needsOperatorTaskIds: reassignedTaskIds(ops),
    lostReturnsOf: lostReturns(ops),
    overrideAcceptedTaskIds: overrideAcceptedTaskIds(ops),
    factsOf: factsByTask(ops),
    // Binds the snapshot, so callers pass only the arguments that name the lane.
    returnStepOf: (...lane) => returnStep(ops, ...lane),
    agentReportChains: taskAssignmentSummaries(ops, packets),
    agents: ops?.agents,
    taskTimes: ops?.taskTimes,
  };
}

/**
 * An empty map means "no holds" only if the integrity is verified. Otherwise holds are withheld,
 * so readers have to check laneControlIntegrity first.
 */
function heldByTask(ops: OpsSnapshot | null): ReadonlyMap<string, readonly HeldLane[]> {
  const held = new Map<string, HeldLane[]>();
  if (ops?.laneControlIntegrity !== "verified") return held;
  for (const lane of ops.heldLanes) {
    // Holds are filed under the normalized id, so spellings that normalize alike share one list. A
    // lookup needs the normalized id as well.
    const taskId = normalizeTaskId(lane.taskId);
    addTo(held, taskId, lane);
  }
  return held;
}
