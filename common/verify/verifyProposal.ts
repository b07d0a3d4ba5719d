/** The content of `.corvane/verify.json`. Members stand in the order in which they are written. */
export interface VerifyConfig {
  version: number;
  checks: ProposedCheck[];
}

export interface ProposedCheck {
  name: string;
  command: string[];
  timeout_s: number;
  env?: Record<string, string>;
}

export const CHECKS_EXAMPLE =
  '{ "version": 1, "checks": [{ "name": "test", "command": ["npm", "--prefix", "backend", "test"] }] }';

/** Whether isolated copies will contain the file. They hold committed files only. */
export type VerifyCommitStatus =
  | "in_last_commit"
  | "changed"
  | "absent"
  | "ignored"
  | "not_committed"
  | "not_a_repository"
  | "no_commit"
  | "unknown";

export type VerifyProposalNote =
  | "python_not_found"
  /** The check names Python as this kind of system does, which may differ elsewhere. */
  | "python_named_for_platform"
  | "cargo_writes_lock";

export interface VerifyConfigProposal {
  /** The folder from which runs read the file. */
  root: string;
  config: VerifyConfig;
  existingPresent: boolean;
  /** Why no check of that file can run. Null if they can, or if there is none. */
  problem: string | null;
  commit: VerifyCommitStatus;
  notes: VerifyProposalNote[];
}

export interface VerifyConfigPreview extends VerifyConfigProposal {
  /** The names of the proposed checks, in order. */
  detectedScripts: string[];
}

export interface VerifyConfigWriteResult {
  written: boolean;
  path: string;
  /** Set only when nothing was written. */
  reason?: "exists";
}

export interface ProposedConfigWritten extends VerifyConfigWriteResult {
  checkCount: number;
  root: string;
  commit: VerifyCommitStatus;
}
