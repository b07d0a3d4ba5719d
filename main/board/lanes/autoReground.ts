/*
 * Appends an `auto_reground` record, which asks for one decision to be replayed to the agent that
 * now holds a lane. Once the request is checked, the rest happens under the append lock: the lanes
 * are projected from the chain, the lane's assignment is found, a reground that already waits is
 * returned as it is, and the new record is tried against the existing ones before it is written.
 * If the append gave no warning, the lanes are projected again to see the record pending.
 */
import {
  AUTO_REGROUND_REFUSED,
  type AutoRegroundRequest,
  type AutoRegroundResult,
  type LaneTarget,
  laneControlId,
  OPERATOR_TEXT_MAX,
  safeAgentSlug,
} from "../../../common/board/lanes.js";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { readForeignText } from "../../platform/foreignText.js";
import { eventChainBoardRoot } from "../../record/boardPlaces.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { packetFileOf } from "../packets/packetPlace.js";
import { autoRegroundRecord } from "./commandRecords.js";
import { canonicalTaskId, isBlank, isCanonicalTaskId } from "./fields.js";
import { laneCommandFits } from "./laneAuthority.js";
import { heldLanesFromEventPath, lanesWithRecords } from "./laneProjection.js";
import { type Append, answered, underAppendLock } from "./systemRecords.js";

/** Records that the lane's agent gets a decision again with its next dispatch. Never rejects. */
export function appendAutoReground(request: AutoRegroundRequest): Promise<AutoRegroundResult> {
  return answered(async () => {
    const taskId = canonicalTaskId(request.taskId);
    const agent = singleLine(request.agentId);
    const regroundedDecisionId = singleLine(request.regroundedDecisionId);
    // `attachedFields` accepts a note only up to this length, so a longer one would be invalid
    // when read back. Unlike the ids, the note isn't reduced to a single line.
    const note = request.note.slice(0, OPERATOR_TEXT_MAX);
    if (!isCanonicalTaskId(taskId)) throw regroundRefusal(`invalid taskId ${request.taskId}.`);
    if (agent === "") {
      throw regroundRefusal("agentId is required so the governed lane is explicit.");
    }
    if (regroundedDecisionId === "") {
      throw regroundRefusal(
        "regroundedDecisionId is required — the record names the exact decision it replays.",
      );
    }
    if (isBlank(note)) {
      throw regroundRefusal(
        "the decision text is required — the reground replays the operator’s recorded decision verbatim.",
      );
    }
    return await underAppendLock(request.boardFolderPath, (eventPath, append) =>
      reground({ taskId, agent, regroundedDecisionId, note }, eventPath, append),
    );
  });
}

async function reground(
  {
    taskId,
    agent,
    regroundedDecisionId,
    note,
  }: { taskId: string; agent: string; regroundedDecisionId: string; note: string },
  eventPath: string,
  append: Append,
): Promise<AutoRegroundResult> {
  const { lanes, records } = await lanesWithRecords(eventPath);
  if (lanes.integrity !== "verified") {
    throw regroundRefusal(
      "the event chain does not verify; a system act must not build on an untrusted history.",
    );
  }
  // Agents match by slug, so another spelling with the same slug finds the lane too. The record
  // then takes the agent's name from the assignment, not from the request.
  const slug = safeAgentSlug(agent);
  const assignment = lanes.assignments.find(
    (lane) => lane.taskId === taskId && safeAgentSlug(lane.agent) === slug,
  );
  if (!assignment) {
    throw regroundRefusal(
      `${laneControlId(taskId, agent)} has no current chain-projected assignment. Only a dispatched lane can be regrounded.`,
    );
  }
  const { laneId } = assignment;
  // Lane and decision together make a duplicate; the note isn't compared. Another decision for the
  // same lane gets its own record, and the same one can be recorded again once it is no longer
  // pending.
  const pending = lanes.pendingRegrounds.find(
    (waiting) =>
      waiting.deliveryLaneId === laneId && waiting.regroundedDecisionId === regroundedDecisionId,
  );
  if (pending) {
    const { id: recordId, chainHash, chainPosition } = pending;
    return { ok: true, recordId, laneId, chainHash, chainPosition, alreadyPending: true };
  }

  const priorState = await packetState(eventChainBoardRoot(eventPath), assignment);
  const record = autoRegroundRecord(assignment, { priorState, regroundedDecisionId, note });
  // Has to come before the append, because nothing here can take a record back from the chain.
  if (!laneCommandFits(records, record)) {
    throw regroundRefusal(
      "an earlier dispatch on this board's record is malformed, and a lane command after it would make every lane unverifiable. Nothing was recorded.",
    );
  }
  const { chainHash, chainPosition, warning } = await append(record);
  // After a write with a warning, the record can't be verified at the moment, so reading it back
  // proves nothing.
  if (!warning) {
    // Being on the chain isn't enough: the projection must list the record as pending.
    const { pendingRegrounds } = await heldLanesFromEventPath(eventPath);
    if (!pendingRegrounds.some(({ id }) => id === record.id)) {
      throw new Error(
        `auto_reground record ${record.id} was appended but does not read back as pending. Read the record before regrounding again.`,
      );
    }
  }
  return withLandedWarning(
    { ok: true, recordId: record.id, laneId, chainHash, chainPosition, alreadyPending: false },
    warning,
  );
}

function regroundRefusal(reason: string): Error {
  return new Error(AUTO_REGROUND_REFUSED + reason);
}

/**
 * A packet that can't be found, read or parsed doesn't stop the reground. The fallback is one
 * clean line, as `commandFields` demands of `priorState`; an empty string would be rejected there.
 */
async function packetState(board: string, lane: LaneTarget): Promise<StateRead> {
  try {
    return currentStateFromMarkdown(await readForeignText(await packetFileOf(board, lane)));
  } catch {
    return "UNKNOWN";
  }
}
