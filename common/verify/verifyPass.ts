import type { JsonObject } from "../lib/json.js";

/**
 * The reasons why a recorded verification isn't a pass. The accept gate and the page both use them,
 * each with its own order and texts, so that they always agree.
 */

/** A `verify` record, as stored or as the page has it. */
type VerifyFacts = Readonly<JsonObject> | KnownVerifyFacts;

interface KnownVerifyFacts {
  checkCount?: unknown;
  failCount?: unknown;
  infraCount?: unknown;
  allPassed?: unknown;
  policyError?: unknown;
  policyAllowed?: unknown;
  pinStatus?: unknown;
  pinDetails?: unknown;
  startedWithoutChecks?: unknown;
}

const isPositive = (value: unknown) => typeof value === "number" && value > 0;

/** Each function returns true when its fault is present. */
export const VERIFY_FAULTS = {
  /** Recorded before checks were counted. */
  uncounted: ({ checkCount }: VerifyFacts) => typeof checkCount !== "number",
  noChecks: ({ checkCount }: VerifyFacts) => checkCount === 0,
  checksFailed: ({ failCount }: VerifyFacts) => isPositive(failCount),
  /** The environment kept some checks from running, which is neither a failure nor a pass. */
  checksNotRun: ({ infraCount }: VerifyFacts) => isPositive(infraCount),
  notPassed: ({ allPassed }: VerifyFacts) => allPassed !== true,
  policyUnchecked: ({ policyError }: VerifyFacts) =>
    typeof policyError === "string" && policyError !== "",
  policyViolated: ({ policyAllowed }: VerifyFacts) => policyAllowed === false,
  /** The exam isn't the one that was fixed at the dispatch. */
  unanchored: ({ pinStatus }: VerifyFacts) => pinStatus !== "intact",
  pinCaveats: ({ pinDetails }: VerifyFacts) => Array.isArray(pinDetails) && pinDetails.length > 0,
} as const;

/** Says why a verification ran no checks. A sentence without its capital letter and full stop. */
export function noChecksReason({ startedWithoutChecks }: VerifyFacts): string {
  return startedWithoutChecks === true
    ? "this task was started without committed checks — once your branch has some, request changes, and its agent merges them"
    : "the exam ran zero checks — nothing was executed";
}

export function isPassingVerify(verify: VerifyFacts): boolean {
  return !Object.values(VERIFY_FAULTS).some((isFaulty) => isFaulty(verify));
}

/**
 * The form in which paths of copies are compared. The same path reaches the callers in different
 * spellings, so letter case and the kind of separator are ignored on every platform.
 */
export function workspaceKey(path: string): string {
  return path
    .trim()
    .replace(/[\\/]+/g, "/")
    .replace(/\/$/, "")
    .toLowerCase();
}

/** Whether two paths name the same copy. */
export function sameWorkspacePath(a: string, b: string): boolean {
  return workspaceKey(a) !== "" && workspaceKey(a) === workspaceKey(b);
}
