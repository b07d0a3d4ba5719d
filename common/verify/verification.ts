import type { CheckInputsStatus } from "./checkInputs.js";

/**
 * The results of the checks that a repository's `.corvane/verify.json` lists, for returned work.
 */
export interface VerifyOutcome {
  schemaVersion: "corvane-verification.v1";
  /** As the caller gave it. */
  workspace: string;
  allPassed: boolean;
  /** One entry for each check, in order: `lint:pass, test:timeout (…)`. */
  summary: string;
  checks: CheckResult[];
  /** Present only when the caller said what to compare the checks' inputs with. */
  checkInputs?: CheckInputsStatus;
}

export interface CheckResult {
  name: string;
  command: string[];
  durationS: number;
  /** Null when the check never started, was stopped, or was ended by a signal. */
  exitCode: number | null;
  passed: boolean;
  /** The end of the output, or a sentence that says why the check didn't run. */
  outputTail: string;
  timedOut: boolean;
  kind: CheckKind;
  /** For a check whose result may only come from its surroundings, such as what the copy lacks. */
  hint?: string;
  /** A command that may help, from any folder. */
  remedy?: string;
  /** The check was stopped, but some of its processes may still be running. */
  stopUnconfirmed?: true;
  /**
   * The check was refused because its inputs changed or couldn't be read, so that it might run
   * another program.
   */
  checkInputs?: "changed" | "unknown";
  /** Remarks about the inputs of a check that did run. */
  inputNotes?: string[];
}

/** The check that runs now. */
export interface RunningCheck {
  name: string;
  /** Its place among the checks of the copy, counted from 1, and how many there are. */
  number: number;
  count: number;
  startedAt: string;
}

/** Only `pass` and `fail` judge the work. `timeout` and `infra` say nothing about it. */
export type CheckKind = "pass" | "fail" | "timeout" | "infra";
