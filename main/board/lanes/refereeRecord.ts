/*
 * Turns a referee's verdict into a board record and reads such records back from the chain. The
 * builder copies the verdict as it stands, while the reader checks the members it returns and
 * gives undefined when a required one doesn't fit. Both sides depend on the same limits, which are
 * exported with their checks so that a verdict can be tested before it is written. No state is
 * kept between calls.
 */
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  type AutoReferee,
  type AutoRefereeRecordRequest,
  laneControlId,
  type RefereeOutcome,
} from "../../../common/board/lanes.js";
import { readsAsDate } from "../../platform/times.js";
import {
  chainPlaceOf,
  isBlank,
  isCanonicalTaskId,
  isOneLine,
  newRecordId,
  textFields,
  type Unchained,
} from "./fields.js";

/** A referee's verdict on one return. */
export type RefereeVerdict = Pick<
  AutoReferee,
  | "taskId"
  | "agent"
  | "signalId"
  | "decisionIds"
  | "outcome"
  | "contradictionCount"
  | "passagesRemoved"
  | "refereeVendor"
  | "summary"
>;

/**
 * The verdict must already keep the limits below, because nothing is checked here: one with 21
 * decision ids would be built, but `autoRefereeFromTrustedRecord` would return undefined for it.
 */
export function refereeRecord(verdict: RefereeVerdict, at = new Date()): Unchained<AutoReferee> {
  const { taskId, agent, passagesRemoved } = verdict;
  // One `at` serves both the id and the timestamp, so the two can't disagree.
  return {
    id: newRecordId("auto-referee", taskId, at),
    type: "system_evidence",
    action: "auto_referee",
    taskId,
    laneId: laneControlId(taskId, agent),
    agent,
    actor: "system",
    signalId: verdict.signalId,
    decisionIds: verdict.decisionIds,
    outcome: verdict.outcome,
    contradictionCount: verdict.contradictionCount,
    ...(passagesRemoved !== undefined && { passagesRemoved }),
    refereeVendor: verdict.refereeVendor,
    summary: verdict.summary,
    at: at.toISOString(),
  };
}

export const REFEREE_VENDOR_MAX = 80;
export const REFEREE_SUMMARY_MAX = 2000;
/**
 * Applies to the signal id and to each decision id; a length of exactly 200 still passes.
 */
const ID_MAX = 200;
const DECISIONS_MAX = 20;

export function isSignalId(id: string): boolean {
  return isOneLine(id) && id.length <= ID_MAX;
}

/**
 * An empty list fails, so a verdict has to name at least one decision. One bad id rejects the
 * whole list.
 */
export function areDecisionIds(ids: unknown): ids is string[] {
  return (
    Array.isArray(ids) &&
    ids.length >= 1 &&
    ids.length <= DECISIONS_MAX &&
    ids.every((id) => typeof id === "string" && isSignalId(id))
  );
}

export function isRefereeOutcome(outcome: unknown): outcome is RefereeOutcome {
  return outcome === "confirmed" || outcome === "no_contradiction" || outcome === "unavailable";
}

/** Whether the count fits the outcome: only a confirmed contradiction has a count above zero. */
export function isCoherentCount(
  count: AutoRefereeRecordRequest["contradictionCount"],
  outcome: RefereeOutcome,
): boolean {
  // "confirmed" with 1 or 99 fits, with 0, 100 or 1.5 it doesn't; "unavailable" fits only with 0.
  return outcome === "confirmed"
    ? Number.isInteger(count) && count >= 1 && count <= 99
    : count === 0;
}

/**
 * Zero isn't a removed count. A record that has 0 here stays valid, but the reader leaves the
 * member out.
 */
export function isRemovedCount(count: unknown): count is number {
  return Number.isSafeInteger(count) && Number(count) > 0;
}

export function autoRefereeFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): AutoReferee | undefined {
  const { type, action, actor, decisionIds, outcome, contradictionCount, refereeVendor } = record;
  const { passagesRemoved } = record;
  const fields = textFields(record, "id", "taskId", "laneId", "agent", "signalId", "summary", "at");
  // The order matters: `fields` must exist before its members are read, and the outcome and the
  // type of the count must be settled before `isCoherentCount` compares them. The lane id is
  // worked out again from task and agent, so a record can't point to another lane.
  if (
    type !== "system_evidence" ||
    action !== "auto_referee" ||
    actor !== "system" ||
    !fields ||
    isBlank(fields.id) ||
    !isCanonicalTaskId(fields.taskId) ||
    !isOneLine(fields.agent) ||
    fields.laneId !== laneControlId(fields.taskId, fields.agent) ||
    !isSignalId(fields.signalId) ||
    !areDecisionIds(decisionIds) ||
    !isRefereeOutcome(outcome) ||
    typeof contradictionCount !== "number" ||
    !isCoherentCount(contradictionCount, outcome) ||
    !isVendor(refereeVendor) ||
    isBlank(fields.summary) ||
    fields.summary.length > REFEREE_SUMMARY_MAX ||
    !readsAsDate(fields.at)
  ) {
    return undefined;
  }
  return {
    ...fields,
    type,
    action,
    actor,
    decisionIds,
    outcome,
    contradictionCount,
    ...(isRemovedCount(passagesRemoved) && { passagesRemoved }),
    refereeVendor,
    ...chainPlaceOf(record, chainPosition),
  };
}

/**
 * Null is a valid vendor, but a missing member is undefined and rejects the record.
 */
function isVendor(vendor: unknown): vendor is string | null {
  return (
    vendor === null ||
    (typeof vendor === "string" && isOneLine(vendor) && vendor.length <= REFEREE_VENDOR_MAX)
  );
}
