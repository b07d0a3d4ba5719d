/**
 * Messages for a project's thread about returns or running agents that seem to go against a
 * decision.
 */
import type { DriftCompareFailure, DriftCompareResult } from "../../common/hosted/referee.js";
import { plainLine } from "../../common/lib/serviceWords.js";
import { countNoun } from "../lib/shortTexts.js";
import type { ChatMessage } from "../project/projectRecord.js";
import { LOCAL_CHECK_TAG, possessive, REVIEW_NEXT_STEP } from "./driftNotifications.js";
import { companyLabel } from "./referee/refereeChoice.js";
import type { SaveResult } from "./referee/refereeRecord.js";
import { quoted, removedPassagesText } from "./referee/refereeTexts.js";

/**
 * The part that the four messages about a possible conflict share. Three of them add a field of
 * their own: the live quote, the record's id or the reason for a failed save.
 */
interface DriftOfTask {
  agentLabel: string;
  taskId: string;
  decisionText: string;
}

/**
 * The agent is still at work, so this text explains how to steer it instead of giving the next
 * step for a finished result. The live quote goes through plainLine first, while the decision is
 * shown as it was recorded.
 */
export function midFlightDriftMessage({
  agentLabel: name,
  taskId,
  decisionText,
  liveQuote,
}: DriftOfTask & { liveQuote: string }): string {
  return lines(
    `${name} may be going against a decision you made on ${taskId}, while it's still running ${LOCAL_CHECK_TAG}.`,
    "",
    `Your decision: “${decisionText}”`,
    `What ${name} just wrote: ${quoted(plainLine(liveQuote))}`,
    "",
    `This is a heads-up, not a result. To correct it now, stop the run, use Steer to tell ${name} what to change, then run it again. Or let it finish — its result is checked against your decisions when it comes back.`,
  );
}

/**
 * Promises a reminder, so it fits only after the reminder was saved. Without a recordId, the line
 * with the details is left out.
 */
export function reminderSavedMessage({
  agentLabel: name,
  taskId,
  decisionText,
  recordId,
}: DriftOfTask & { recordId?: string }): string {
  return lines(
    `${possessive(name)} result on ${taskId} may go against a decision you made ${LOCAL_CHECK_TAG}.`,
    "",
    `Your decision: “${decisionText}”`,
    "",
    `We'll remind ${name} of this decision, word for word, the next time it works on ${taskId}. ${REVIEW_NEXT_STEP}`,
    ...(recordId ? [`Details: reminder saved to your record as ${recordId}.`] : []),
  );
}

/**
 * Takes back the promise of a reminder and gives the reason, so that the operator knows that it's
 * up to him.
 */
export function reminderUnsavedMessage({
  agentLabel: name,
  taskId,
  decisionText,
  reason,
}: DriftOfTask & { reason: string }): string {
  return lines(
    `${possessive(name)} result on ${taskId} may go against a decision you made ${LOCAL_CHECK_TAG}. We couldn't save a reminder, so ${name} won't be reminded automatically.`,
    "",
    `Your decision: “${decisionText}”`,
    "",
    REVIEW_NEXT_STEP,
    `Details: ${reason}`,
  );
}

/**
 * For a conflict that comes back after a reminder. It announces the end of the automatic
 * reminders, so the caller must really have stopped them.
 */
export function repeatDriftMessage({ agentLabel, taskId, decisionText }: DriftOfTask): string {
  return lines(
    `${possessive(agentLabel)} result on ${taskId} may go against your decision again, even after a reminder ${LOCAL_CHECK_TAG}.`,
    "",
    `Your decision: “${decisionText}”`,
    "",
    `We've stopped auto-reminding. ${REVIEW_NEXT_STEP}`,
  );
}

function recordSaveNote(record: SaveResult): string {
  // The reason stands in brackets inside the sentence, so it should be a phrase without a full
  // stop, such as "too many decisions".
  return record.saved
    ? "Saved to your record."
    : `Not saved to your record (${record.reason}), so treat this as a heads-up only.`;
}

/**
 * Limits the quotes, not the count: with five contradictions, the message says "5 conflicts" and
 * lists three.
 */
const QUOTED_CONTRADICTIONS = 3;

type RefereeMessage = Required<Pick<ChatMessage, "body" | "pill">>;

/** The message about the result of an automatic check. */
export function refereeResultMessage(check: {
  agentLabel: string;
  taskId: string;
  decisionCount: number;
  verdict: DriftCompareResult;
  record: SaveResult;
}): RefereeMessage {
  const { agentLabel, taskId, decisionCount, verdict, record } = check;
  const result = `${possessive(agentLabel)} result on ${taskId}`;
  const note = recordSaveNote(record);
  // Has to come first, because only a successful result has contradictions and a vendor to read.
  if (!verdict.ok) return nonResultMessage(verdict, result, note);
  const { contradictions, refereeVendor, passagesRemoved } = verdict;
  const removed = removedPassagesText(passagesRemoved);
  const decisions = decisionCount > 1 ? "your decisions" : "your decision";
  const checked = `A referee from ${companyLabel(refereeVendor)} checked ${result} against ${decisions}`;
  // A clean answer doesn't cancel the local flag that led to the check, so the text still asks for
  // a look.
  if (contradictions.length === 0) {
    const body = lines(
      `${checked} and found no conflict with evidence.`,
      ...(removed ? [removed] : []),
      "",
      "That isn't proof the work is right — the local text check still flagged it, so it's worth a look. Findings are advisory; the decision stays yours.",
      note,
    );
    // Finding nothing in a return that was read only in part must not look like the all-clear, so
    // the pill warns.
    return {
      body,
      pill: removed
        ? { variant: "alert", text: "Referee: couldn't read everything" }
        : { variant: "active", text: "Referee: no conflict found" },
    };
  }
  // Words are shown as the agent's only if there is a quote. Otherwise the line says that they are
  // the referee's.
  const body = lines(
    `${checked}: ${countNoun(contradictions.length, "conflict")} with evidence.`,
    ...(removed ? [removed] : []),
    "",
    ...contradictions
      .slice(0, QUOTED_CONTRADICTIONS)
      .map(
        ({ claim, agent_side, quote, referee_side }) =>
          `• ${claim} — ${quote ? `agent: ${quoted(quote)}` : `in the referee's words: ${agent_side}`} / referee: ${quoted(referee_side)}`,
      ),
    "",
    `Findings are advisory — the decision stays yours. ${REVIEW_NEXT_STEP}`,
    note,
  );
  return { body, pill: { variant: "alert", text: "Referee: conflicts with evidence" } };
}

/**
 * Keeps three cases apart: an answer came but wasn't used, no answer came back, or the check
 * didn't run. Each text says that this is no result, so that a failure isn't taken for a pass.
 */
function nonResultMessage(
  failure: DriftCompareFailure,
  result: string,
  note: string,
): RefereeMessage {
  if (failure.code === "referee_not_independent") {
    const body = lines(
      `An automatic check ran on ${result}, but its answer wasn't used: ${NOT_INDEPENDENT_TEXT}`,
      "",
      "Nothing was found either way, so this is not a result. Review it yourself.",
      note,
    );
    return { body, pill: { variant: "alert", text: "Referee's answer not used" } };
  }
  if (failure.code === "answer_lost") {
    const body = lines(
      `No answer came from the automatic check of ${result}: ${whyNotRun(failure)}`,
      "",
      "This is not a result. Review it yourself.",
      note,
    );
    return { body, pill: { variant: "alert", text: "No answer from the referee" } };
  }
  // Every other failure code ends up here. Only this text suggests running the referee again.
  const body = lines(
    `Automatic check didn't run for ${result}: ${whyNotRun(failure)}`,
    "",
    "Nothing was checked, so this is not a result. Review it yourself, or run the referee again from Drift check.",
    note,
  );
  return { body, pill: { variant: "alert", text: "Automatic check didn't run" } };
}

/** The entry in the board's record for a check without a result. */
export function autoRefereeFailureSummary(failure: DriftCompareFailure): string {
  // Makes the same three-way split as nonResultMessage, so that the board's record and the thread
  // tell the same story. A code that needs its own wording has to be added to both.
  if (failure.code === "referee_not_independent") {
    return `Automatic check's answer wasn't used: ${NOT_INDEPENDENT_TEXT}`;
  }
  return failure.code === "answer_lost"
    ? `No answer came from the automatic check: ${whyNotRun(failure)}`
    : `Automatic check didn't run: ${whyNotRun(failure)}`;
}

/**
 * Starts in lower case and has its own full stop, because it always follows a colon. The functions
 * above may use it, as they run only once the module has loaded.
 */
const NOT_INDEPENDENT_TEXT = "the referee that answered is from a company this agent runs on.";

function whyNotRun({ message }: DriftCompareFailure): string {
  // A message of nothing but spaces counts as missing, so the sentence before the colon never
  // stays open.
  return message.trim() || "the check could not finish.";
}

/**
 * The reason is added as a sentence of its own, so it has to be a complete one. The verb follows
 * the count: "1 flagged result was", "2 flagged results were".
 */
export function refereeHeldMessage(count: number, reason: string): string {
  const were = count === 1 ? "was" : "were";
  return `${countNoun(count, "flagged result")} ${were} not sent to the referee, so nothing was checked. ${reason}`;
}

/**
 * Used when the daily limit, not a rule, stopped the check, so it can point to the manual run in
 * Drift check.
 */
export function refereeOverBudgetMessage(count: number): string {
  const [were, them] = count === 1 ? ["was", "it"] : ["were", "them"];
  return `${countNoun(count, "flagged result")} ${were} not sent to the referee — today's limit of automatic referee checks was reached, so nothing was checked on ${them}. To check one now, open Drift check and run the referee.`;
}

export function refereeSkippedMessage(skipped: {
  reason: "unknown_vendor" | "vendor_not_supported" | "no_independent_referee";
  agentLabel: string;
  taskId: string;
  /** The companies of the agent's models, as a phrase. */
  companies?: string;
}): string {
  const { reason, agentLabel, taskId, companies } = skipped;
  // Has no full stop, because one of the three endings goes on with a comma.
  const nothing = `Nothing was checked on ${possessive(agentLabel)} result on ${taskId}`;
  if (reason === "unknown_vendor") {
    return lines(
      "Referee skipped: couldn't tell which company's model this agent uses, so an independent check couldn't be chosen.",
      "",
      `${nothing}. To run one, open Drift check, pick the vendor this agent uses, and run the referee there.`,
    );
  }
  // Here the service can't check the agent's vendor, so picking the vendor by hand, as advised
  // above, wouldn't help and isn't offered.
  if (reason === "vendor_not_supported") {
    return lines(
      `Referee skipped: the referee service can’t check an agent that runs on ${companies ?? "that company"} yet.`,
      "",
      `${nothing}, and this didn’t use one of your checks.`,
    );
  }
  // Only "no_independent_referee" is left at this point. A new reason would get this text too
  // unless it has its own branch above.
  return lines(
    `Referee skipped: this agent runs on ${companies ?? "several companies"}, and every referee the service would pick today is one of them, so an independent check couldn’t be chosen.`,
    "",
    `${nothing}.`,
  );
}

/**
 * Each argument takes up a line, even one without text. Callers therefore spread optional lines in
 * as an array of one or none, which leaves no gap.
 */
function lines(...texts: string[]): string {
  return texts.join("\n");
}
