import type { CheckInputRecord } from "../../common/verify/checkInputs.js";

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
  /** Absent in the pins of older starts. */
  checkout?: CheckoutSettings;
}

/** What decided how the commit's files were written into the copy when it was made. */
export interface CheckoutSettings {
  /** Git's settings for line ends, file modes and the like. */
  core: Record<string, string>;
  /** A digest of each filter, by its name. */
  filters: Record<string, string>;
  /** A digest of the commands that merge certain files. Absent in the pins of older starts. */
  mergeDrivers?: string;
  /** A digest of the attributes that are kept outside the commit. */
  attributes: string;
  /** The patterns of a sparse checkout; null when the copy has every file. */
  sparse: string | null;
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
