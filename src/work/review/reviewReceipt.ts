/**
 * Lists which checks were made on a return, and which weren't and why. A missing check must not
 * look like a passed one.
 */
import type { AutoRefereeVerdict } from "../../../common/board/opsSnapshot.js";
import type { ReviewedDecisions } from "../../drift/decisionReview.js";
import { companyLabel } from "../../drift/referee/refereeChoice.js";
import { type ScopeVerdict, scopeObservationKinds } from "../../drift/scopeVerdict.js";
import { countNoun, lowerFirst, trimTrailingDots } from "../../lib/shortTexts.js";
import { isoDateOrUnknown } from "../../lib/times.js";
import type { AutomaticChecks } from "../taskWatch.js";
import type { RunGuardBlock } from "./runGuardTexts.js";

/**
 * Each key occurs at most once in a receipt.
 */
export interface ReceiptLine {
  key: "decisions" | "scope" | "guard" | "referee" | "same-files";
  status: "checked" | "not-checked";
  text: string;
}

/** The results of all possible checks. */
export interface CheckedFacts {
  decisions?: ReadDecisions;
  /**
   * Unlike the optional facts, which add no line if left out, a null scope is reported as not
   * checked.
   */
  scope: ScopeVerdict | null;
  guard?: RunGuardBlock;
  referee?: RefereeFacts;
  sameFiles?: SameFilesFacts;
}

/**
 * The order of the lines is fixed here and doesn't depend on the order of the facts.
 */
export function reviewCheckedReceipt(facts: CheckedFacts): ReceiptLine[] {
  const { decisions, scope, guard, referee, sameFiles } = facts;
  // The guard gets a line only while it is quiet; otherwise the review shows it in a block of its
  // own. Facts that weren't passed leave undefined here, and the last step drops those entries.
  const lines = [
    decisions && decisionsLine(decisions),
    scopeLine(scope),
    guard?.isQuiet && guardLine(guard),
    referee && refereeLine(referee),
    sameFiles && sameFilesLine(sameFiles),
  ];
  return lines.flatMap((line) => line || []);
}

/**
 * The status is set only by this helper and its twin below, so each line has to choose one of them
 * by name.
 */
const checked = (key: ReceiptLine["key"], text: string): ReceiptLine => ({
  key,
  status: "checked",
  text,
});
const notChecked = (key: ReceiptLine["key"], text: string): ReceiptLine => ({
  key,
  status: "not-checked",
  text,
});

interface ReadDecisions {
  total: number;
  /** How many decisions rule something out in enough words to search for them in a text. */
  testable: number;
  source: ReviewedDecisions["source"];
  reportFile: "read" | "unreadable" | "none";
}

/**
 * The text for “none” is empty, and a total of 0 returns before the lookup.
 */
const DECISION_SOURCES: Readonly<Record<ReadDecisions["source"], string>> = {
  "task-lines": "from the task's acceptance and scope lines",
  "recorded-and-task": "from your recorded decisions and this task’s “Don’t do” lines",
  recorded: "from your recorded decisions",
  none: "",
};

/**
 * The notes follow a full stop directly, so those with text begin with a space.
 */
const REPORT_NOTES: Readonly<Record<ReadDecisions["reportFile"], string>> = {
  read: " The agent’s report file was read too.",
  unreadable: " The agent's report file couldn't be read, so only its signal was checked.",
  none: "",
};

function decisionsLine({ total, testable, source, reportFile }: ReadDecisions): ReceiptLine {
  // An empty list must not count as checked, even though nothing went wrong.
  if (total === 0) {
    return notChecked(
      "decisions",
      "Recorded decisions: none recorded, so nothing was checked against them.",
    );
  }
  const remark = "(they don’t say what was ruled out, or say it too briefly to match)";
  // The total is above 0 here, so “none” and “all” can't both apply. 1 testable of 3 gives “1
  // testable by the local text match, 2 not”, followed by the remark.
  const testability =
    testable === 0
      ? `none testable by the local text match ${remark}`
      : testable === total
        ? `all ${total} testable by the local text match`
        : `${testable} testable by the local text match, ${total - testable} not ${remark}`;
  // The status stays “checked” even if no decision is testable or the report file was unreadable;
  // the text states those limits.
  return checked(
    "decisions",
    `Recorded decisions: read ${total}, ${DECISION_SOURCES[source]} — ${testability}.${REPORT_NOTES[reportFile]}`,
  );
}

function scopeLine(scope: ScopeVerdict | null): ReceiptLine | undefined {
  // Git saw no change, so there was nothing to check.
  if (scope?.changedCount === 0) return undefined;
  // A null scope gets past the test above, because undefined isn't 0, and is reported here.
  if (!scope) {
    return notChecked(
      "scope",
      "File scope: not checked — its files haven’t been compared with the task’s scope.",
    );
  }
  // Trailing dots go first, so the sentence ends in exactly one full stop, and the small first
  // letter lets it follow the dash.
  const headline = `${lowerFirst(trimTrailingDots(scope.headline))}.`;
  // A scope verdict alone doesn't prove a check: a kind outside this set, such as one from a
  // failed observation, is listed as not checked.
  return scopeObservationKinds.has(scope.kind)
    ? checked("scope", `File scope: observed by git when the agent returned — ${headline}`)
    : notChecked("scope", `File scope: not checked — ${headline}`);
}

function guardLine({ kind, headline, notes, wantsInstall }: RunGuardBlock): ReceiptLine {
  const text = ["Guard:", headline, ...notes].join(" ");
  // Both conditions are needed. Kind “none” without wantsInstall still gives “not-checked”.
  return kind === "none" && wantsInstall ? checked("guard", text) : notChecked("guard", text);
}

export interface RefereeFacts {
  /**
   * Null if there is no verdict; the gate then supplies the reason.
   */
  verdict: Pick<AutoRefereeVerdict, "outcome" | "refereeVendor" | "decisionIds" | "at"> | null;
  autoGate: AutomaticChecks;
}

function refereeLine({ verdict, autoGate }: RefereeFacts): ReceiptLine {
  if (!verdict) {
    // An open gate gets a sentence about when the referee runs. A closed one brings its own reason
    // including the full stop, as in “it is paused.”
    const text = autoGate.run
      ? "Referee: not run on this return — it runs automatically when agents conflict or an agent goes against a decision again."
      : `Referee: not run — ${autoGate.text}`;
    return notChecked("referee", text);
  }
  const { outcome, refereeVendor, decisionIds, at } = verdict;
  const date = isoDateOrUnknown(at);
  // A verdict can also record that the referee was unavailable, and that must not pass for a
  // check.
  if (outcome === "unavailable") {
    return notChecked("referee", `Referee: couldn't check this return (${date}).`);
  }
  // The remaining outcomes share one line, which says what was read and by whom but not what was
  // concluded.
  const read = countNoun(decisionIds.length, "decision");
  return checked("referee", `Referee: ${companyLabel(refereeVendor)} read ${read} on ${date}.`);
}

interface SameFilesFacts {
  /** How many files the return names. */
  named: number;
  /** Whether the repository of each run is known. */
  isReady: boolean;
  /**
   * Overlaps whose repository is known to be the same.
   */
  inSameRepository: number;
  /** Pairs that may belong to different repositories. */
  unconfirmed: number;
}

function sameFilesLine(facts: SameFilesFacts): ReceiptLine {
  const { named, isReady, inSameRepository, unconfirmed } = facts;
  // Takes the helper as an argument, so each branch below names its status beside its words, while
  // the key and the prefix are written once.
  const say = (line: typeof checked, text: string) => line("same-files", `Same files: ${text}`);
  if (named === 0) return say(notChecked, "not checked — this return lists no files.");
  // Comes before the counts are used, because they can still change while repositories are being
  // read. Even with 1 overlap already found, the line says “not checked yet”.
  if (!isReady) {
    return say(
      notChecked,
      "not checked yet — Ostrand is still reading which repository each run used.",
    );
  }
  // One confirmed overlap is enough for a result. With 1 confirmed and 2 unconfirmed, the line
  // ends in “; 2 more may overlap (repository not confirmed).”
  if (inSameRepository > 0) {
    const runs = countNoun(inSameRepository, "other agent run");
    const rest =
      unconfirmed > 0 ? `; ${unconfirmed} more may overlap (repository not confirmed).` : ".";
    return say(checked, `${runs} in the same repository changed a file this return names${rest}`);
  }
  // Only unconfirmed overlaps are left here. They prove neither a conflict nor its absence, so the
  // status is “not-checked”.
  if (unconfirmed > 0) {
    // Picks the noun and the pronoun together, so that both agree in number.
    const [runs, they] =
      unconfirmed === 1 ? ["1 other agent run", "it"] : [`${unconfirmed} other agent runs`, "they"];
    return say(
      notChecked,
      `${runs} named a file this return names, but Ostrand couldn’t confirm ${they} used the same repository — ${they} may overlap.`,
    );
  }
  // Reached only if files were named, the repositories are known and no overlap of either sort was
  // found, so finding nothing is a result here.
  return say(
    checked,
    "no return of another open task in the same repository names a file of this one.",
  );
}
