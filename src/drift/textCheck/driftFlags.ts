import type { DriftFlag } from "./decisionDrift.js";

/** How flags are listed. */

/** Dismissed ones don't count. */
export const DRIFT_FLAG_LIMIT = 3;

export const driftFlagSourceLabels: Readonly<Record<DriftFlag["source"], string>> = {
  deterministic: "local check — a text match, not a judgement",
  "automated-comparison": "automated comparison (advisory)",
};

/** Two flags of one source on one decision are one. */
export function driftFlagKey(flag: DriftFlag): string {
  return `${flag.source}:${flag.contradictedDecisionId}`;
}
