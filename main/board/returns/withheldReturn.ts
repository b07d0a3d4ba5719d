/*
 * Turns a stored board record back into a typed withheld return. It first rules out records of
 * another kind, then demands the fields that such a return can't do without, and last adds the
 * optional ones, where an unusable value doesn't cost the whole record. The position in the chain
 * comes from the caller, because the record itself isn't asked for it.
 */
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import {
  AGENT_ATTRIBUTIONS,
  ASSIGNMENT_STATUSES,
  type FormerAssigneeReturn,
  NEEDS_OPERATOR,
  SIGNAL_SOURCE_KINDS,
} from "../../../common/board/packet/returns.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { wordsOrAbsent } from "../../../common/lib/signalText.js";
import { textFields } from "../lanes/fields.js";

/**
 * Reads a withheld return from a validated record; null for any other record. Despite the
 * function's name, this includes every return that couldn't be linked to an assignment.
 */
export function formerAssigneeReturnFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): FormerAssigneeReturn | null {
  const { type, state } = record;
  // Searching the list instead of casting means that an unknown status gives undefined, and the
  // record is then refused below.
  const assignmentStatus = ASSIGNMENT_STATUSES.find((known) => known === record.assignmentStatus);
  if (type !== "agent_signal" || state !== NEEDS_OPERATOR || !assignmentStatus) return null;
  // Older versions withheld these by mistake.
  if (isConsoleAct(record)) return null;
  const fields = textFields(
    record,
    ...(["id", "taskId", "agent", "sourcePath", "at", "ingestedAt", "originalState"] as const),
    ...(["returningAgent", "assignedAgent", "assignmentRecordId", "mismatchReason"] as const),
    "chainHash",
  );
  if (!fields) return null;
  // Unknown values are treated differently here: a strange sourceKind becomes "packet", while a
  // strange agentAttribution is left undefined.
  return {
    ...fields,
    type,
    state,
    assignmentStatus,
    chainPrev: record.chainPrev,
    chainPosition,
    sourceKind: SIGNAL_SOURCE_KINDS.find((kind) => kind === record.sourceKind) ?? "packet",
    action: textOrAbsent(record.action),
    verdict: wordsOrAbsent(record.verdict),
    report: textOrAbsent(record.report),
    next: wordsOrAbsent(record.next),
    dispatchId: textOrAbsent(record.dispatchId),
    agentAttribution: AGENT_ATTRIBUTIONS.find((known) => known === record.agentAttribution),
    declaredAgent: textOrAbsent(record.declaredAgent),
  };
}
