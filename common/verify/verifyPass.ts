import { type JsonObject, textOrEmpty } from "../lib/json.js";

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
  summary?: unknown;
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

/** Begins the summary where the exam is missing or damaged. What is wrong with it follows. */
export const NOT_LOADED = "verify config unloadable — ";

/** Why no checks run on a task that began without any. Without its capital letter and full stop. */
export const STARTED_WITHOUT_CHECKS =
  "this task was started without committed checks — once your branch has some, request changes, and its agent merges them";

/** Says why a verification ran no checks, if its record tells. In the same form. */
export function noChecksReason({ startedWithoutChecks, summary }: VerifyFacts): string | undefined {
  if (startedWithoutChecks === true) return STARTED_WITHOUT_CHECKS;
  const [, problem] = textOrEmpty(summary).split(NOT_LOADED);
  return problem?.replace(/\.$/, "");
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
