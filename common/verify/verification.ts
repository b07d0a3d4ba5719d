import type { CheckInputsStatus } from "./checkInputs.js";

/** What the checks of a repository's `.corvane/verify.json` said about returned work. */
export interface VerifyOutcome {
  schemaVersion: "corvane-verification.v1";
  /** As the caller gave it. */
  workspace: string;
  allPassed: boolean;
  /** `lint:pass, test:timeout (…)`: one entry for each check, in order. */
  summary: string;
  checks: CheckResult[];
  /** Only when the caller said what the checks' inputs are to be compared with. */
  checkInputs?: CheckInputsStatus;
}

export interface CheckResult {
  name: string;
  command: string[];
  durationS: number;
  /** Null: never started, stopped, or ended by a signal. */
  exitCode: number | null;
  passed: boolean;
  /** The end of the output, or the sentence that says why the check didn't run. */
  outputTail: string;
  timedOut: boolean;
  kind: CheckKind;
  /** The check was stopped, and some of what it started may still be running. */
  stopUnconfirmed?: true;
  /** The check was refused because of what picks the program it runs. */
  checkInputs?: "changed" | "unknown";
  /** What to know about the check's inputs, although it ran. */
  inputNotes?: string[];
}

/** Only `pass` and `fail` are verdicts: `timeout` and `infra` say nothing about the work. */
export type CheckKind = "pass" | "fail" | "timeout" | "infra";
