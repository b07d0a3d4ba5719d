import path from "node:path";
import { findProgram } from "../../platform/findProgram.js";
import { runProgram } from "../../platform/processes.js";

/**
 * Finds the command that starts Python on Windows, where the one on PATH may be a mere placeholder.
 */

export type ProbeAnswer = "ran" | "failed" | "no_answer";
export type Probe = (program: string, programArguments: readonly string[]) => Promise<ProbeAnswer>;

const PROBE_TIMEOUT_MS = 4000;
const WINDOWS_PYTHON_CANDIDATES: readonly [string, ...string[]][] = [["python"], ["py", "-3"]];

/**
 * `found` is null when a candidate didn't answer in time, which doesn't mean that it is missing.
 */
export async function choosePython(
  probe: Probe,
): Promise<{ command: string[]; found: boolean | null }> {
  let answered = true;
  for (const [program, ...own] of WINDOWS_PYTHON_CANDIDATES) {
    const answer = await probe(program, [...own, "-c", "import sys"]);
    if (answer === "ran") return { command: [program, ...own], found: true };
    if (answer === "no_answer") answered = false;
  }
  return { command: ["python"], found: answered ? false : null };
}

/** Starts a program briefly, in its own folder and never in the repository. */
export async function probeProgram(
  program: string,
  programArguments: readonly string[],
): Promise<ProbeAnswer> {
  const file = findProgram(program);
  if (file === null) return "failed";
  const { end } = await runProgram(file, programArguments, {
    folder: path.dirname(file),
    timeLimitMs: PROBE_TIMEOUT_MS,
  });
  if (end.kind === "time-limit") return "no_answer";
  return end.kind === "exited" && end.code === 0 ? "ran" : "failed";
}
