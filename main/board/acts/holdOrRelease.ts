/*
 * Holds a lane, ends a hold, and restores lane control when its records no longer validate. Each
 * act takes the same path: it checks the reason, the agent and the level, reads the event chain,
 * refuses what doesn't fit, appends one record, and returns values for the packet's signal block
 * and for the answer. Hold and release need lanes that are `verified`. The repair needs an intact
 * chain on which lane control is not valid, so it evaluates the records itself.
 */
import {
  FULL_HUMAN_HOLD_LEVEL,
  type LaneProjection,
  type LaneTarget,
} from "../../../common/board/lanes.js";
import { walkAnchoredEventChain } from "../../record/headRecords.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord, releaseRecord, repairRecord } from "../lanes/holdRecords.js";
import { evaluateLaneControls, findHeldLane } from "../lanes/laneHolds.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { laneControlUnverifiableRefusal } from "../lanes/refusals.js";
import {
  type ActOutcome,
  boundAssignment,
  lineOf,
  operatorText,
  type PacketAct,
  refusal,
  requiredAgent,
} from "./packetAct.js";

/**
 * Holds a lane, which stops every action on it, or releases it. A release ends only the hold that
 * it names.
 */
export async function holdOrReleaseLane(act: PacketAct): Promise<ActOutcome> {
  const { name, taskId, filePath, eventPath } = act;
  // The text is cut to its maximum length before it is tested for content, so a reason that begins
  // with more blanks than that counts as empty.
  const reason = operatorText(act.request.operatorReason);
  if (reason === "") {
    throw new Error(
      `${name} requires a typed reason — the reason is recorded on the event chain before the lane control takes effect.`,
    );
  }
  const agentId = await requiredAgent(act);
  requireFullHuman(act, "is not supported in v1; use FULL_HUMAN.");
  const lanes = await heldLanesFromEventPath(eventPath);
  // On a chain that isn't verified, a missing hold proves nothing, so neither act may rely on
  // `heldLanes`.
  if (lanes.integrity !== "verified") throw laneControlUnverifiableRefusal(name);
  const lane = laneTarget(taskId, agentId, filePath);
  const hold = findHeldLane(lanes.heldLanes, taskId, agentId);
  const assigned = lanes.assignments.some(({ laneId }) => laneId === lane.laneId);
  // A lane without an assignment can be held: the hold may be older than the assignment, or the
  // task was given to another agent.
  const releasesAlone = name === "operator_release" && hold !== undefined && !assigned;
  // Without this exception a hold could outlive its assignment for good: once the task has moved
  // from codex to claude, the check refuses codex as a former assignee, and the hold on its lane
  // could not be ended.
  if (!releasesAlone) await requireLaneOfTask(act, lanes, lane);

  if (name === "operator_hold") {
    if (hold) {
      throw refusal(
        act,
        `lane ${lane.laneId} is already HELD at ${hold.level} by record ${hold.id}.`,
      );
    }
    return await recorded(act, holdRecord(lane, reason), "hold");
  }
  // Any name other than `operator_hold` gets this far, so the caller must send just the two acts
  // here.
  if (!hold) throw refusal(act, `lane ${lane.laneId} is not held by a validated chain record.`);
  return await recorded(act, releaseRecord(lane, hold, reason), "release");
}

/** A task that was never dispatched has no lane yet, so any agent's lane can be held. */
async function requireLaneOfTask(
  act: PacketAct,
  lanes: LaneProjection,
  { taskId, laneId }: LaneTarget,
): Promise<void> {
  // This throws by itself for a former assignee and for a lane bound to another packet. Undefined
  // is left for a lane that simply has no assignment.
  const assignment = await boundAssignment(act, lanes, laneId);
  // `every` is true for an empty list, so a board without assignments passes. If the task is
  // assigned to claude alone, a hold on codex's lane is refused.
  if (assignment || lanes.assignments.every((other) => other.taskId !== taskId)) return;
  throw refusal(
    act,
    `${laneId} has no current chain-projected assignment. Refresh the exact lane target.`,
  );
}

async function recorded(
  act: PacketAct,
  record: ReturnType<typeof holdRecord> | ReturnType<typeof releaseRecord>,
  laneControlRecorded: "hold" | "release",
): Promise<ActOutcome> {
  // The append comes first, because the position in the block is known only once the record is on
  // the chain.
  const { chainHash, chainPosition, warning } = await act.append(record);
  const { state, laneId: lane, level, reason, at } = record;
  return {
    block: { state, lane, level, reason, position: chainPosition, at },
    echo: {
      laneControlRecorded,
      laneControlRecordId: record.id,
      laneControlChainHash: chainHash,
    },
    warning,
  };
}

/**
 * The way out when the records of holds can't be validated. The repair doesn't trust them: every
 * lane that they may concern is held until the operator releases it.
 */
export async function repairLaneControl(act: PacketAct): Promise<ActOutcome> {
  const { name, taskId, filePath, eventPath } = act;
  const reason = operatorText(act.request.operatorReason);
  if (reason === "") {
    throw new Error(
      `${name} requires a typed reason — repair is an explicit operator adjudication recorded on the event chain.`,
    );
  }
  const agentId = await requiredAgent(act, "the fail-closed recovery target");
  requireFullHuman(act, "is not supported; repair always recovers lanes at FULL_HUMAN.");
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  // A repair only adds a record, so it can't make up for a damaged chain. That is why the anchors
  // are tested before any record is judged.
  if (!anchorValid) {
    throw refusal(
      act,
      "the event hash chain or mirrored anchors are invalid. Restore those bytes first; schema repair cannot replace tamper evidence.",
    );
  }
  const evaluation = evaluateLaneControls(chained);
  if (evaluation.valid) {
    throw refusal(act, "lane-control schema is already verified; no repair checkpoint is needed.");
  }
  // The repair works by holding the lanes in question. A record that names no readable lane might
  // hold one that the repair would miss, so a single such record stops it.
  if (evaluation.unidentifiedRecordCount > 0) {
    throw refusal(
      act,
      `${evaluation.unidentifiedRecordCount} malformed lane-control record(s) cannot be attributed to an exact lane. Restore or repair those event bytes manually; an unknown record could represent a HOLD on another lane.`,
    );
  }
  // Here the evaluation is invalid although no hold or release failed, so new holds would not make
  // it valid.
  if (evaluation.invalidRecordCount === 0) {
    throw refusal(
      act,
      "no lane-control record failed. The lane commands on the chain can't be validated, and a repair can't mend them. Restore the event chain first.",
    );
  }

  const record = repairRecord(laneTarget(taskId, agentId, filePath), reason, chained, evaluation);
  const { chainHash, chainPosition, warning } = await act.append(record);
  const { laneId: lane, level, at } = record;
  return {
    block: { state: "HELD", lane, level, reason, position: chainPosition, at },
    echo: {
      laneControlRepairRecorded: true,
      laneControlRecoveredLaneCount: record.recoveredHolds.length,
      laneControlRecordId: record.id,
      laneControlChainHash: chainHash,
    },
    warning,
  };
}

function requireFullHuman({ name, request }: PacketAct, why: string): void {
  // A missing or blank level means FULL_HUMAN, and `full_human` passes too, since the comparison
  // is made in upper case.
  const level = lineOf(request.autonomyLevel).toUpperCase() || FULL_HUMAN_HOLD_LEVEL;
  if (level !== FULL_HUMAN_HOLD_LEVEL) throw new Error(`${name} autonomyLevel ${level} ${why}`);
}
