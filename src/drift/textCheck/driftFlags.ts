import type { DriftFlag } from "./decisionDrift.js";

/** Rules for listing the findings. */

/** How many findings are shown. Dismissed ones don't count. */
export const DRIFT_FLAG_LIMIT = 3;

export const driftFlagSourceLabels: Readonly<Record<DriftFlag["source"], string>> = {
  deterministic: "local check — a text match, not a judgement",
  "automated-comparison": "automated comparison (advisory)",
};

/** Findings from the same source about the same decision have the same key. */
export function driftFlagKey(flag: DriftFlag): string {
  return `${flag.source}:${flag.contradictedDecisionId}`;
}
