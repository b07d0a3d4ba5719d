/** Whether an agent stayed within the scope that a repository's `.corvane/policy.json` allows. */
export interface PolicyOutcome {
  schemaVersion: "corvane-policy.v1";
  /** The isolated copy, as the caller gave it. */
  workspace: string;
  /** Also false when the policy couldn't be checked. */
  allowed: boolean;
  violations: PolicyViolation[];
  changedFileCount: number;
  /** `HEAD` when the copy is on no branch. */
  branch: string;
  policyPresent: boolean;
  /** Set only when the policy couldn't be checked: the reason. */
  error?: string;
}

export interface PolicyViolation {
  kind: "branch" | "denied_path" | "outside_allowed" | "too_many_files";
  detail: string;
  /** Only for the two kinds that concern a path. */
  path?: string;
}
