/** Whether an agent stayed inside the scope that a repository's `.corvane/policy.json` sets. */
export interface PolicyOutcome {
  schemaVersion: "corvane-policy.v1";
  /** The isolated copy, as the caller gave it. */
  workspace: string;
  /** False too when the policy couldn't be checked. */
  allowed: boolean;
  violations: PolicyViolation[];
  changedFileCount: number;
  /** `HEAD` when the copy is on no branch. */
  branch: string;
  policyPresent: boolean;
  /** Why the policy couldn't be checked; only then. */
  error?: string;
}

export interface PolicyViolation {
  kind: "branch" | "denied_path" | "outside_allowed" | "too_many_files";
  detail: string;
  /** Only for the two path kinds. */
  path?: string;
}
