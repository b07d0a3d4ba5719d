/**
 * What is known about each recorded decision when a return waits for the operator's verdict. The
 * findings come from the local text check and from the referee, and no label claims more than its
 * source.
 */
import type { CanonDecision } from "../../common/board/canon.js";
import type { AutoRefereeVerdict, LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import { countNoun } from "../lib/shortTexts.js";
import { dateSuffix } from "../lib/times.js";
import { companyLabel } from "./referee/refereeChoice.js";
import { removedPassagesText } from "./referee/refereeTexts.js";
import { type RefereeLabel, refereeLabelCounts } from "./refereeLabels.js";
import { type DriftFlag, driftByDecision } from "./textCheck/decisionDrift.js";
import { stripDontDoPrefix } from "./textCheck/dontDo.js";
import {
  conflictText,
  dontDoMentionText,
  matchedText,
  whyNotTestable,
} from "./textCheck/localDriftReport.js";
import { extractPacketDecisions } from "./textCheck/packetDecisions.js";
import { isTestableDecision, ruledOutTexts } from "./textCheck/ruledOut.js";
import { decisionsFromLines } from "./textCheck/typedDecisions.js";

/**
 * labelReviewDecisions makes one of these for each decision and keeps their order;
 * reviewDecisionSummary counts over the result.
 */
export interface ReviewDecision {
  decisionId: string;
  decisionText: string;
  label: RefereeLabel;
  /** Who says so, and how certain it is. */
  provenance: string;
  /**
   * Set whenever the local text check matched, whatever the label says.
   */
  flag?: DriftFlag;
  /** The return mentions something that is listed under "Don't do". */
  mention?: true;
}

/**
 * The referee's verdict on this return, or on a copy of it. A later verdict can be about an earlier
 * return, because a referee takes minutes.
 */
export function refereeForReturn(
  referees: readonly AutoRefereeVerdict[],
  returned: Pick<LatestLaneReturn, "eventId" | "copies"> | undefined,
): AutoRefereeVerdict | null {
  const { eventId, copies = [] } = returned ?? {};
  // If several verdicts have the same signalId, the first in the list is taken.
  const verdictOn = (id: string | undefined) => referees.find(({ signalId }) => signalId === id);
  // The return's own id is tried before its copies, so a verdict on the return itself wins even if
  // one on a copy stands earlier in the list. With no return, the one id tried is undefined and
  // the result is null.
  return [eventId, ...copies].map(verdictOn).find((verdict) => verdict !== undefined) ?? null;
}

/** Whether another check of the same return could tell nothing more. */
export function hasReadAll(
  referee: AutoRefereeVerdict | null,
  decisions: readonly Pick<CanonDecision, "id">[],
): boolean {
  // An unavailable referee has read nothing, so its list of ids proves nothing.
  if (!referee || referee.outcome === "unavailable") return false;
  // A verdict on "a" doesn't cover "a" and "b", so a decision that is recorded after the check
  // makes another one worthwhile.
  return decisions.every(({ id }) => referee.decisionIds.includes(id));
}

export interface ReviewedDecisions {
  decisions: readonly CanonDecision[];
  /**
   * "recorded-and-task" means that the task's lines changed the outcome, not merely that the task
   * has some.
   */
  source: "recorded" | "recorded-and-task" | "task-lines" | "none";
}

/**
 * The project's recorded decisions and the task's "Don't do" lines. If nothing is recorded, the
 * task's own requirements.
 */
export function reviewDecisionsOf(
  recorded: readonly CanonDecision[],
  packetText: string,
): ReviewedDecisions {
  const ofTask = decisionsFromLines(extractPacketDecisions(packetText));
  if (recorded.length === 0) {
    return { decisions: ofTask, source: ofTask.length > 0 ? "task-lines" : "none" };
  }
  // Applied to both sides of the comparison, so that case and outer spaces don't matter.
  const keyOf = ({ decisionText }: CanonDecision) => decisionText.trim().toLowerCase();
  const ruledOut = new Map<string, CanonDecision>();
  for (const line of ofTask) {
    const isDontDo = stripDontDoPrefix(line.decisionText) !== undefined;
    // Next to recorded decisions, only the lines with the Don't do prefix count. Of two equal
    // lines, the first is kept.
    if (isDontDo && !ruledOut.has(keyOf(line))) ruledOut.set(keyOf(line), line);
  }
  let taskAdds = false;
  const merged = recorded.map((decision) => {
    const line = ruledOut.get(keyOf(decision));
    // Taken out even if the recorded decision keeps its own alternatives. What is left in the map
    // afterwards has no recorded counterpart.
    ruledOut.delete(keyOf(decision));
    // Alternatives that were recorded take precedence over those of the task's line.
    if (!line || decision.alternatives.length > 0) return decision;
    taskAdds = true;
    return { ...decision, alternatives: line.alternatives };
  });
  // Has to come after the merge, which removes the matched lines. One recorded decision and two
  // lines, of which one matches, give two decisions, not three.
  return {
    decisions: [...merged, ...ruledOut.values()],
    source: taskAdds || ruledOut.size > 0 ? "recorded-and-task" : "recorded",
  };
}

/**
 * Takes the strongest source for each decision: a local text match, then a verdict that covers the
 * decision, then an explanation of why nothing is known. Because the match comes first, a clean
 * verdict can't turn a flagged decision into a supported one.
 */
export function labelReviewDecisions({
  decisions,
  returnBody,
  referee,
  instructedAt,
}: {
  decisions: readonly CanonDecision[];
  returnBody: string;
  referee: AutoRefereeVerdict | null;
  /** When the agent got the instructions for this return. */
  instructedAt?: string | undefined;
}): ReviewDecision[] {
  const flags = driftByDecision(returnBody, decisions);
  return decisions.map((decision) => {
    // A verdict says nothing about decisions that it doesn't list, such as those recorded after
    // the check.
    const read = referee?.decisionIds.includes(decision.id) ? referee : null;
    const flag = flags.get(decision.id);
    const { id: decisionId, decisionText, decidedAt, rewordedAt = decidedAt } = decision;
    // Compares the timestamps as text, which gives the right order for ISO times in one format and
    // zone: "2026-03-01T10:00:00Z" comes after "2026-03-01T09:00:00Z". A rewording counts as a new
    // decision time. Without instructedAt, nothing is claimed.
    const isNewer = instructedAt !== undefined && rewordedAt > instructedAt;
    const finding = flag
      ? flaggedFinding(decision, flag, read, isNewer)
      : read
        ? refereeFinding(read)
        : unreadFinding(decision);
    return { decisionId, decisionText, ...finding };
  });
}

type Finding = Omit<ReviewDecision, "decisionId" | "decisionText">;

/** True if the referee read only this decision, so that its finding must be about this one. */
function isAboutOne({ outcome, decisionIds, contradictionCount }: AutoRefereeVerdict): boolean {
  // Two contradictions with one id are surely about that decision. With two ids, they could both
  // be about the other one.
  return outcome === "confirmed" && decisionIds.length === 1 && contradictionCount > 0;
}

/**
 * Puts the local match first and adds what the referee said. Only a verdict on this decision alone
 * can raise the label to "conflicts".
 */
function flaggedFinding(
  { decisionText }: CanonDecision,
  flag: DriftFlag,
  referee: AutoRefereeVerdict | null,
  isNewer: boolean,
): Finding {
  const mention = dontDoMentionText(decisionText, matchedText(flag));
  const local = mention ?? `${conflictText(flag)}. A text match, not a verdict; you decide.`;
  const provenance = [
    `Local check — the return ${local}`,
    isNewer && " The agent didn't have this decision: you made or reworded it later.",
    referee && refereeSentence(referee),
  ]
    .filter(Boolean)
    .join("");
  const isConfirmed = referee !== null && isAboutOne(referee);
  if (!mention) return { label: isConfirmed ? "conflicts" : "may_conflict", provenance, flag };
  return { label: isConfirmed ? "conflicts" : "not_established", provenance, flag, mention: true };
}

/**
 * Starts with a space because it follows the local finding. refereeFinding words the case without
 * a local match.
 */
function refereeSentence({ outcome, refereeVendor, at }: AutoRefereeVerdict): string {
  const [company, date] = [companyLabel(refereeVendor), dateSuffix(at)];
  if (outcome === "confirmed") {
    return ` The referee (${company}) also confirmed a contradiction among the decisions it read${date}.`;
  }
  return outcome === "no_contradiction"
    ? ` The referee (${company}) found no contradiction${date} — the local text match still stands.`
    : " The referee could not check this return.";
}

function refereeFinding(referee: AutoRefereeVerdict): Finding {
  const { outcome, refereeVendor, at, contradictionCount, decisionIds } = referee;
  const { passagesRemoved = 0 } = referee;
  const [company, date] = [companyLabel(refereeVendor), dateSuffix(at)];
  // Must stand before the plain clean case, or a return that was read only in part would get
  // "supported".
  if (outcome === "no_contradiction" && passagesRemoved > 0) {
    // An agent can write a sentence so that it looks like a password.
    const provenance = `Referee — ${company} found no contradiction${date}, but didn't read everything: ${removedPassagesText(passagesRemoved)} Not confirmation — read the return yourself.`;
    return { label: "not_established", provenance };
  }
  // The only way to the label "supported": a clean verdict that lists this decision, no passage
  // removed and no local match.
  if (outcome === "no_contradiction") {
    const provenance = `Referee — ${company} read this return against this decision and found no contradiction${date}. Not a claim that the work is correct.`;
    return { label: "supported", provenance };
  }
  if (isAboutOne(referee)) {
    const provenance = `Referee — ${company} read this return against this decision alone and confirmed a contradiction${date}.`;
    return { label: "conflicts", provenance };
  }
  // Left over are a confirmed verdict that can't be tied to this decision and a referee that
  // couldn't check.
  const provenance =
    outcome === "confirmed"
      ? `Referee — ${company} confirmed ${countNoun(contradictionCount, "contradiction")} among the ${decisionIds.length} decisions it read, without naming which; the local check found no text match. Open Drift check for the referee's quotes.`
      : "The referee could not check this return; the local text match found no rejected alternative re-proposed. Not confirmation.";
  return { label: "not_established", provenance };
}

function unreadFinding(decision: CanonDecision): Finding {
  return { label: "not_established", provenance: whyUnread(decision) };
}

/**
 * Goes from nothing to test, through nothing that can be tested, to tested without a match, so
 * that the operator reads the reason that applies to this decision.
 */
function whyUnread(decision: CanonDecision): string {
  const ruledOut = ruledOutTexts(decision);
  if (ruledOut.length === 0) {
    return "This decision records no rejected alternative, so the local text match has nothing to test, and no referee has read it. Not confirmation.";
  }
  if (!isTestableDecision(decision)) {
    return `${whyNotTestable(decision)}, so the local text match had nothing to test, and no referee has read this decision. Not confirmation.`;
  }
  return stripDontDoPrefix(decision.decisionText) === undefined
    ? "The local text match found no rejected alternative re-proposed in the return, and no referee has read this decision. Not confirmation — a referee can read further."
    : "The local text match didn’t find what you listed under Don’t do in the return’s words, and no referee has read this decision. Not confirmation — other wording isn’t caught; a referee can read further.";
}

export function reviewDecisionSummary(decisions: readonly ReviewDecision[]): string {
  if (decisions.length === 0) return "No recorded decisions to check this return against.";
  const { conflicts, may_conflict, supported, not_established } = refereeLabelCounts(decisions);
  // A mention that the referee confirmed is already counted as a conflict, so it is left out here.
  const mentions = decisions.filter(
    ({ label, mention }) => mention && label === "not_established",
  ).length;
  const named =
    mentions > 0
      ? ` (the return names ${countNoun(mentions, "Don’t do line")} — read what it says)`
      : "";
  // Labels with a count of 0 are dropped. One possible conflict and three open decisions, one of
  // them a mention, give "1 possible conflict (text match) · 3 not established (the return names 1
  // Don’t do line — read what it says)".
  return [
    conflicts > 0 && `${countNoun(conflicts, "conflict")} with evidence`,
    may_conflict > 0 && `${countNoun(may_conflict, "possible conflict")} (text match)`,
    supported > 0 && `${supported} supported (referee)`,
    not_established > 0 && `${not_established} not established${named}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * Sums up the whole verdict, in contrast to the provenance texts, which each speak about one
 * decision.
 */
export function refereeLineOf(referee: AutoRefereeVerdict | null): string | null {
  if (!referee) return null;
  const {
    outcome,
    contradictionCount,
    passagesRemoved = 0,
    decisionIds,
    refereeVendor,
    at,
  } = referee;
  const found = {
    confirmed: `confirmed ${countNoun(contradictionCount, "contradiction")}`,
    no_contradiction: "found no contradiction",
    unavailable: "could not check",
  }[outcome];
  const read = `read ${countNoun(decisionIds.length, "decision")}`;
  const line = `Referee — ${companyLabel(refereeVendor)} · ${read} · ${found}${dateSuffix(at)}`;
  // The full stop is added only if a sentence follows, as in "(2026-03-02). 2 passages were
  // removed".
  return passagesRemoved > 0 ? `${line}. ${removedPassagesText(passagesRemoved)}` : line;
}
