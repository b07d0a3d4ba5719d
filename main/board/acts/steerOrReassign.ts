/*
 * Records an operator's command about one lane of a task: either a note for the lane's next
 * dispatch or a move to another agent. Both acts first bind the command to the assignment that the
 * request names, then check their own text. They read the packet's current state into a new
 * record, test that record against the existing ones and append it last. Every refusal thrown here
 * comes before the append, so a refused command leaves no record of its own. The lanes and the raw
 * records come from a single read in `bindCommand`.
 */
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  LANE_COMMAND_REQUEST_ID_RE,
  type LaneAssignment,
  type LaneCommand,
  type LaneProjection,
  laneControlId,
} from "../../../common/board/lanes.js";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import { endSentence } from "../../../common/lib/endSentence.js";
import { singleLine } from "../../../common/lib/signalText.js";
import type { NewBoardEvent } from "../../record/appendEvent.js";
import { isAcceptEndedBy } from "../acceptance/acceptedTasks.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { reassignRecord, steerRecord } from "../lanes/commandRecords.js";
import { laneCommandFits } from "../lanes/laneAuthority.js";
import { lanesWithRecords } from "../lanes/laneProjection.js";
import { laneControlUnverifiableRefusal } from "../lanes/refusals.js";
import {
  type ActOutcome,
  lineOf,
  operatorText,
  type PacketAct,
  refusal,
  requiredAgent,
  requiredAssignment,
} from "./packetAct.js";

/** A command together with the assignment that the operator saw. */
interface BoundCommand {
  lanes: LaneProjection;
  records: readonly BoardEventRecord[];
  assignment: LaneAssignment;
  requestId: string;
  /** A command with the same request id that is already on the record. */
  earlier: LaneCommand | undefined;
}

/**
 * Runs the checks that both acts share and hands back what they found. It throws a plain Error
 * when the request lacks a usable field, and a refusal when the request is well formed but the
 * board has moved on.
 */
async function bindCommand(act: PacketAct): Promise<BoundCommand> {
  const { name, request, taskId, eventPath } = act;
  const agentId = await requiredAgent(act);
  const { lanes, records } = await lanesWithRecords(eventPath);
  // The assignment and the earlier commands are both taken from this projection, so it must be
  // verified before anything is looked up in it.
  if (lanes.integrity !== "verified") throw laneControlUnverifiableRefusal(name);
  const assignment = await requiredAssignment(
    act,
    lanes,
    laneControlId(taskId, agentId),
    "Dispatch the exact lane before applying Davuz controls.",
  );
  const assignmentId = lineOf(request.laneCommandAssignmentId);
  if (assignmentId === "") {
    throw new Error(
      `${name} requires laneCommandAssignmentId so the exact assignment epoch is explicit.`,
    );
  }
  const requestId = request.laneCommandRequestId;
  // The type is tested first because a regular expression turns its argument into text: a missing
  // id would be tested as the word "undefined".
  if (typeof requestId !== "string" || !LANE_COMMAND_REQUEST_ID_RE.test(requestId)) {
    throw new Error(`${name} requires a valid laneCommandRequestId for one logical command.`);
  }
  // If the operator saw assignment a-1 and the lane has since moved to a-2, the command stops here
  // instead of reaching an assignment that he never saw.
  if (assignmentId !== assignment.assignmentId) {
    throw refusal(
      act,
      `assignment epoch changed from ${assignmentId} to ${assignment.assignmentId}. Refresh the exact lane target.`,
    );
  }
  // A match is only reported here, because the acts treat it differently: a steer accepts an
  // identical repeat, a reassignment refuses every reuse of the id.
  const earlier = lanes.commands.find((command) => command.requestId === requestId);
  return { lanes, records, assignment, requestId, earlier };
}

/** Records a note that the lane's next dispatch must carry. */
export async function steerLane(act: PacketAct): Promise<ActOutcome> {
  const { records, assignment, requestId, earlier } = await bindCommand(act);
  const note = operatorText(act.request.steeringNote);
  if (note === "") {
    throw new Error(
      `${act.name} requires a steering note — it is chain-recorded now and required content in the lane’s next dispatch.`,
    );
  }
  // Makes a retry harmless. The same id with the same note on the same assignment is answered from
  // the record, without a second append. If the record holds "Use tabs" under this id and the
  // request now says "Use spaces", it is refused, since one id stands for one command.
  if (earlier) {
    const same =
      earlier.action === "operator_steer" &&
      earlier.laneId === assignment.laneId &&
      earlier.packetPath === assignment.packetPath &&
      earlier.assignmentId === assignment.assignmentId &&
      earlier.note === note;
    // The recorded command serves as both the record and its landing place, so the retry gets the
    // original hash and position.
    if (same) return steered(earlier, earlier);
    throw refusal(
      act,
      `laneCommandRequestId ${requestId} is already bound to different command content.`,
    );
  }
  const priorState = currentStateFromMarkdown(act.packet);
  const record = steerRecord(assignment, { requestId, priorState, note });
  // Must come before the append, because its refusal tells the operator that nothing was recorded.
  requireFit(act, records, record);
  return steered(record, await act.append(record));
}

/**
 * Builds one answer for a new note and for a retried one. Only the source of the hash and position
 * differs: a fresh append or the earlier command.
 */
function steered(
  record: Pick<LaneCommand, "id" | "at" | "requestId"> & { laneId: string; note: string },
  { chainHash, chainPosition, warning }: Landed,
): ActOutcome {
  return {
    block: {
      state: "PENDING_NEXT_DISPATCH",
      lane: record.laneId,
      reason: record.note,
      ...blockOfCommand(record, chainPosition),
    },
    echo: {
      laneCommandRecorded: "steer",
      laneCommandRecordId: record.id,
      laneCommandChainHash: chainHash,
    },
    warning,
    mayRepeat: true,
  };
}

/** Gives the task to another agent. Pending notes and a hold move to the new lane. */
export async function reassignLane(act: PacketAct): Promise<ActOutcome> {
  const { taskId, name, request } = act;
  const { lanes, records, assignment, requestId, earlier } = await bindCommand(act);
  const reason = operatorText(request.operatorReason);
  if (reason === "") {
    throw new Error(
      `${name} requires a typed reason — the chain record is minted before the projected assignee changes.`,
    );
  }
  const target = lineOf(request.reassignToAgent);
  if (target === "") {
    throw new Error(`${name} requires reassignToAgent so the next assignee is explicit.`);
  }
  // A name that can't be resolved becomes a refusal of this act, with the resolver's message as
  // its reason.
  const toAgent = await resolveStableAgentId(act.boardFolderPath, target).catch((error: Error) => {
    throw refusal(act, error.message);
  });
  // Lane ids are compared after the name was resolved, so another spelling that resolves to the
  // current agent is caught as well.
  const toLaneId = laneControlId(taskId, toAgent);
  if (toLaneId === assignment.laneId) {
    throw refusal(act, "the target resolves to the current assignee.");
  }
  if (lanes.assignments.some(({ laneId }) => laneId === toLaneId)) {
    throw refusal(
      act,
      `${toLaneId} is already an active assignment for ${taskId}; v1 will not collapse parallel lanes.`,
    );
  }
  // The check above has ruled out an active assignment on the target lane, but a hold can still
  // lie there, and it has to be released first.
  const hold = lanes.heldLanes.find(({ laneId }) => laneId === toLaneId);
  if (hold) {
    throw refusal(
      act,
      `target lane ${toLaneId} is already HELD by record ${hold.id} — ${endSentence(singleLine(hold.reason))} RELEASE that exact target hold before reassignment.`,
    );
  }
  // Stricter than a steer: even a repeat with identical content is refused. It comes after the
  // target checks, so a reused id with a bad target hears about the target first.
  if (earlier) {
    throw refusal(act, `laneCommandRequestId ${requestId} is already bound to a recorded command.`);
  }
  if (isAcceptEndedBy(records, { taskId, fromAgent: assignment.agent })) {
    throw refusal(
      act,
      "you accepted this work, and nobody could merge it afterwards. Merge it or request changes first.",
    );
  }
  const priorState = currentStateFromMarkdown(act.packet);
  const record = reassignRecord(assignment, { requestId, priorState, toAgent, reason });
  requireFit(act, records, record);
  // The record's id appears twice in the block below, as `dispatchId` and, through
  // `blockOfCommand`, as `commandId`.
  const { chainHash, chainPosition, warning } = await act.append(record);
  return {
    block: {
      agent: toAgent,
      dispatchId: record.id,
      state: record.state,
      lane: toLaneId,
      reason,
      ...blockOfCommand(record, chainPosition),
    },
    echo: {
      laneCommandRecorded: "reassign",
      laneCommandRecordId: record.id,
      laneCommandChainHash: chainHash,
    },
    warning,
  };
}

/**
 * What an answer needs to know about a record's place in the chain. Both a fresh append and an
 * earlier command provide it.
 */
interface Landed {
  chainHash: string;
  chainPosition: number;
  warning?: string;
}

function blockOfCommand(
  { id, at, requestId }: Pick<LaneCommand, "id" | "at" | "requestId">,
  position: number,
) {
  return { position, commandId: id, requestId, at };
}

/**
 * Tests the new record against the records that `bindCommand` read together with the lanes. It
 * returns silently when the record fits.
 */
function requireFit(
  act: PacketAct,
  records: readonly BoardEventRecord[],
  record: NewBoardEvent,
): void {
  if (laneCommandFits(records, record)) return;
  throw refusal(
    act,
    "an older dispatch record on this board is malformed, and this command would make every lane unverifiable. Nothing was recorded.",
  );
}
