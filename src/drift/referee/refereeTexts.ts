import { quoteFrom } from "../../../common/hosted/referee.js";
import { countNoun } from "../../lib/shortTexts.js";

export const refereeVerdictLabels = {
  contradicted: "Conflicts with evidence",
  not_established: "Not established",
  could_not_check: "Couldn't check",
} as const;

/** Quotation marks inside are replaced, so that the words can't seem to end there. */
export function quoted(words: string): string {
  return `“${words.replace(/["“”„‟]/g, "'")}”`;
}

/** The agent's side of a finding for `TwoSides`. Only what the agent wrote is quoted as its words. */
export function agentSideOf(words: string, quote: string | undefined) {
  return quote
    ? { label: "Agent", quote: `“${quote}”`, claim: true }
    : { label: "Referee on the agent", quote: words };
}

/** The same for the side of the decisions. */
export function decisionSideOf(words: string, decisions: readonly string[]) {
  const quote = decisions.map((decision) => quoteFrom(decision, words)).find(Boolean);
  return quote
    ? { label: "Decision", quote: `“${quote}”` }
    : { label: "Referee on the decision", quote: words };
}

/** Empty if nothing was removed from the agent's words. */
export function removedPassagesText(count: number): string {
  if (count === 0) return "";
  const were = count === 1 ? "was removed as a secret" : "were removed as secrets";
  return `${countNoun(count, "passage")} ${were} and not read.`;
}

export type RefereeVerdict = keyof typeof refereeVerdictLabels;

/** Marks checks in the record that the operator started. */
export const operatorCheckPrefix = "Operator-requested check.";
