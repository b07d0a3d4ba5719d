import type { VerifyState } from "./verifyState.js";

/** What the operator does next about returned work: run its checks, take it, or send it back. */
export type ReturnStep = "checks" | "accept" | "changes";

export function returnStep({ kind }: VerifyState): ReturnStep {
  return STEPS[kind];
}

/** Where running the checks once more changes nothing, only the operator can decide. */
const STEPS: Readonly<Record<VerifyState["kind"], ReturnStep>> = {
  never_run: "checks",
  running: "checks",
  stale: "checks",
  untrusted: "checks",
  infra_blocked: "checks",
  failed: "changes",
  scope_violated: "changes",
  passed: "accept",
  no_target: "accept",
  no_exam: "accept",
  legacy_record: "checks",
  policy_unchecked: "accept",
  pin_drift: "accept",
  pin_mismatch: "accept",
  pin_unanchored: "accept",
};
