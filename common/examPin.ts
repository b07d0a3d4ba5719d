import type { CheckInputRecord } from "./checkInputs.js";

/**
 * The exam that returned work will be judged by, fixed before the agent starts. It is the `pin` of a
 * dispatch record on the chain.
 */
export interface DispatchPin {
  /** The isolated copy's real path. */
  sandboxWorkspace: string;
  sandboxBranch: string;
  /** Null when git gave none. */
  sandboxHeadCommit: string | null;
  verifyConfig: ExamConfigHash;
  policyConfig: ExamConfigHash;
  pinnedAt: string;
  checkInputs: CheckInputRecord;
}

export interface ExamConfigHash {
  present: boolean;
  /** Of the file's exact bytes; null when there is no file. */
  sha256: string | null;
}

export interface ExamConfigHashes {
  verifyConfig: ExamConfigHash;
  policyConfig: ExamConfigHash;
}
