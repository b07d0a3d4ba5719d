import type { JsonObject } from "../lib/json.js";

/**
 * What keeps a recorded verification from being a pass. The accept gate and the page judge the same
 * record by these, each in its own order and words; the verdict must be the same.
 */

/** A `verify` record: as it was recorded, or as the page knows it. */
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
}

const isPositive = (value: unknown) => typeof value === "number" && value > 0;

/** Each is true when its fault is there. */
export const VERIFY_FAULTS = {
  /** Recorded before checks were counted. */
  uncounted: ({ checkCount }: VerifyFacts) => typeof checkCount !== "number",
  noChecks: ({ checkCount }: VerifyFacts) => checkCount === 0,
  checksFailed: ({ failCount }: VerifyFacts) => isPositive(failCount),
  /** The environment kept checks from running: no failure, and no pass. */
  checksNotRun: ({ infraCount }: VerifyFacts) => isPositive(infraCount),
  notPassed: ({ allPassed }: VerifyFacts) => allPassed !== true,
  policyUnchecked: ({ policyError }: VerifyFacts) =>
    typeof policyError === "string" && policyError !== "",
  policyViolated: ({ policyAllowed }: VerifyFacts) => policyAllowed === false,
  /** Not the exam that was pinned when the task was handed out. */
  unanchored: ({ pinStatus }: VerifyFacts) => pinStatus !== "intact",
  pinCaveats: ({ pinDetails }: VerifyFacts) => Array.isArray(pinDetails) && pinDetails.length > 0,
} as const;

export function isPassingVerify(verify: VerifyFacts): boolean {
  return !Object.values(VERIFY_FAULTS).some((isFaulty) => isFaulty(verify));
}

/**
 * The form in which copies are compared. Callers hold whatever form of a path they got, so case and
 * kind of separator don't count, on any platform.
 */
export function workspaceKey(path: string): string {
  return path
    .trim()
    .replace(/[\\/]+/g, "/")
    .replace(/\/$/, "")
    .toLowerCase();
}

/** Whether two texts name one copy. */
export function sameWorkspacePath(a: string, b: string): boolean {
  return workspaceKey(a) !== "" && workspaceKey(a) === workspaceKey(b);
}
