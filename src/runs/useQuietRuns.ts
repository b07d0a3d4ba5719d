import { useRef } from "react";
import type { RunRecord } from "../../common/runs.js";

/**
 * The same runs, as long as none of them changes its state. An agent that works pushes its record
 * with every piece of output, and lists of tasks show none of that.
 */
export function useQuietRuns(runs: readonly RunRecord[]): readonly RunRecord[] {
  const held = useRef(runs);
  held.current = keepQuiet(held.current, runs);
  return held.current;
}

export function keepQuiet(
  held: readonly RunRecord[],
  next: readonly RunRecord[],
): readonly RunRecord[] {
  if (held === next) return held;
  const heldRuns = new Map(held.map((run) => [run.runId, run]));
  const runs = next.map((run) => {
    const known = heldRuns.get(run.runId);
    return known && stateOf(known) === stateOf(run) ? known : run;
  });
  return runs.length === held.length && runs.every((run, at) => run === held[at]) ? held : runs;
}

function stateOf(run: RunRecord): string {
  const { status, exitCode, workspace, startedAt, endedAt, waitMessage, failureReason } = run;
  const hasWritten = Boolean(run.childBytes);
  return JSON.stringify([
    [status, exitCode, hasWritten, workspace],
    [startedAt, endedAt, waitMessage, failureReason],
  ]);
}
