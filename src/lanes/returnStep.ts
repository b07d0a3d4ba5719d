import type { VerifyState } from "./verifyState.js";

/** The operator's next step with returned work: run its checks, accept it, or request changes. */
export type ReturnStep = "checks" | "accept" | "changes";

export function returnStep({ kind }: VerifyState): ReturnStep {
  return STEPS[kind];
}

/** If running the checks again can't change the result, the operator has to decide. */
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
