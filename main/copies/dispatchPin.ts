import type { CheckInputRecord } from "../../common/verify/checkInputs.js";

/**
 * The exam for returned work, fixed before the agent starts. Stored as `pin` in a dispatch record.
 */
export interface DispatchPin {
  /** The real path of the isolated copy. */
  sandboxWorkspace: string;
  sandboxBranch: string;
  /** Null when git couldn't name the commit. */
  sandboxHeadCommit: string | null;
  /** The operator's branch when the copy was made. Absent in older pins. */
  madeOn?: string;
  verifyConfig: ExamConfigHash;
  policyConfig: ExamConfigHash;
  pinnedAt: string;
  checkInputs: CheckInputRecord;
  /** Absent in older pins. */
  checkout?: CheckoutSettings;
  /** Git's arguments with which it was told to reconnect its branch with the operator's. */
  reconnects?: string[];
  /** The copies of agents that had the task before, into which it was told to look. */
  mayRead?: string[];
  /** New files of the operator's own folder, which it may read there. */
  newFiles?: readonly string[];
}

/** The settings that determined how the commit's files were written when the copy was made. */
export interface CheckoutSettings {
  /** Git's settings for line ends, file modes and the like. */
  core: Record<string, string>;
  /** A hash for each filter, by its name. */
  filters: Record<string, string>;
  /** A hash of the commands that merge certain files. Absent in older pins. */
  mergeDrivers?: string;
  /** A hash of the attributes from outside the commit. */
  attributes: string;
  /** The patterns of a sparse checkout; null when the copy has every file. */
  sparse: string | null;
}

export interface ExamConfigHash {
  present: boolean;
  /** The hash of the file's exact bytes; null when there is no file. */
  sha256: string | null;
  /** The hash of the value in it. Absent if it isn't valid JSON, and in older pins. */
  valueSha256?: string;
}

export interface ExamConfigHashes {
  verifyConfig: ExamConfigHash;
  policyConfig: ExamConfigHash;
}
