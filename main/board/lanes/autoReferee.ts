/*
 * Puts an `auto_referee` verdict on a board's event chain unless the return already has one. The
 * request is cleaned and checked first, so a bad one fails before the lock is asked for. Under the
 * lock the chain is walked, searched for an earlier verdict and then extended. Unless the append
 * returned a warning, a second walk confirms that the new record parses as a verdict.
 */
import type {
  AutoRefereeRecordRequest,
  AutoRefereeRecordResult,
} from "../../../common/board/lanes.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { walkAnchoredEventChain } from "../../record/headRecords.js";
import { canonicalTaskId, isBlank, isCanonicalTaskId } from "./fields.js";
import {
  areDecisionIds,
  autoRefereeFromTrustedRecord,
  isCoherentCount,
  isRefereeOutcome,
  isRemovedCount,
  isSignalId,
  REFEREE_SUMMARY_MAX,
  REFEREE_VENDOR_MAX,
  type RefereeVerdict,
  refereeRecord,
} from "./refereeRecord.js";
import { type Append, answered, underAppendLock } from "./systemRecords.js";

/** Records an independent referee's verdict on one return. Never rejects. */
export function appendAutoReferee(
  request: AutoRefereeRecordRequest,
): Promise<AutoRefereeRecordResult> {
  return answered(async () => {
    const verdict = checkedVerdict(request);
    return await underAppendLock(request.boardFolderPath, (eventPath, append) =>
      referee(verdict, eventPath, append),
    );
  });
}

/**
 * The search and the append must share one lock callback: otherwise two requests for the same
 * return could both find nothing and both write.
 */
async function referee(
  verdict: RefereeVerdict,
  eventPath: string,
  append: Append,
): Promise<AutoRefereeRecordResult> {
  const walk = await walkAnchoredEventChain(eventPath);
  if (!walk.anchorValid) {
    throw refereeRefusal(
      "the event chain does not verify; system evidence must not build on an untrusted history.",
    );
  }
  // Each return gets only one verdict; a later one is ignored.
  const earlier = walk.chained.find(
    ({ type, action, signalId }) =>
      type === "system_evidence" && action === "auto_referee" && signalId === verdict.signalId,
  );
  // Of the verdict itself only `signalId` was compared, so a repeat with another outcome or
  // summary still gets the first record's id and hash, and its own content is dropped.
  if (typeof earlier?.id === "string") {
    const { id: recordId, chainHash } = earlier;
    return { ok: true, recordId, chainHash, alreadyRecorded: true };
  }

  const record = refereeRecord(verdict);
  const { chainHash, chainPosition, warning } = await append(record);
  if (!warning) {
    const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
    const at = chained.findIndex(({ id }) => id === record.id);
    const landed = chained[at];
    // Positions count from 1 and indexes from 0, so the record at index 4 is checked as position
    // 5. If the id isn't found, `at` is -1 and `landed` is undefined, which ends the test before
    // the position is used.
    if (!anchorValid || !landed || !autoRefereeFromTrustedRecord(landed, at + 1)) {
      throw new Error(
        `auto_referee record ${record.id} was appended but does not read back as a valid verdict. Read the record before refereeing again.`,
      );
    }
  }
  return withLandedWarning(
    { ok: true, recordId: record.id, chainHash, chainPosition, alreadyRecorded: false },
    warning,
  );
}

function checkedVerdict(request: AutoRefereeRecordRequest): RefereeVerdict {
  const taskId = canonicalTaskId(request.taskId);
  const agent = singleLine(request.agentId);
  const signalId = singleLine(request.signalId);
  const decisionIds = request.decisionIds.map(singleLine).filter((id) => id !== "");
  const { outcome, contradictionCount, passagesRemoved } = request;
  // The cut can leave a space at the end, hence the trim after it. A vendor that is missing or
  // ends up empty is written as null.
  const refereeVendor =
    singleLine(request.refereeVendor ?? "")
      .slice(0, REFEREE_VENDOR_MAX)
      .trim() || null;
  const summary = request.summary.slice(0, REFEREE_SUMMARY_MAX);

  if (!isCanonicalTaskId(taskId)) throw refereeRefusal(`invalid taskId ${request.taskId}.`);
  if (agent === "") throw refereeRefusal("agentId is required so the refereed lane is explicit.");
  if (!isSignalId(signalId)) {
    throw refereeRefusal("signalId is required — the verdict names the exact return it read.");
  }
  if (!areDecisionIds(decisionIds)) {
    throw refereeRefusal("1..20 escalated decision ids are required.");
  }
  if (!isRefereeOutcome(outcome)) throw refereeRefusal(`unknown outcome ${outcome}.`);
  if (!isCoherentCount(contradictionCount, outcome)) {
    throw refereeRefusal(
      "contradictionCount must cohere with the outcome (confirmed >= 1; otherwise exactly 0).",
    );
  }
  // Tested after the cut, so a summary whose text begins only beyond the limit counts as blank.
  if (isBlank(summary)) {
    throw refereeRefusal("the summary is required — a verdict with no content is not evidence.");
  }
  // A `passagesRemoved` that fails its check is left out, not refused: spreading false adds no
  // member.
  return {
    taskId,
    agent,
    signalId,
    decisionIds,
    outcome,
    contradictionCount,
    ...(isRemovedCount(passagesRemoved) && { passagesRemoved }),
    refereeVendor,
    summary,
  };
}

function refereeRefusal(reason: string): Error {
  return new Error(`auto_referee refused: ${reason}`);
}
