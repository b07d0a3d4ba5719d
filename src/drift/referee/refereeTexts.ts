import { countNoun } from "../../lib/shortTexts.js";

export const refereeVerdictLabels = {
  contradicted: "Conflicts with evidence",
  not_established: "Not established",
  could_not_check: "Couldn't check",
} as const;

/** The agent's side of a finding for `TwoSides`. Only what the agent wrote is quoted as its words. */
export function agentSideOf(words: string, isQuote = false) {
  return isQuote
    ? { label: "Agent", quote: `“${words}”`, claim: true }
    : { label: "Referee on the agent", quote: words };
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
