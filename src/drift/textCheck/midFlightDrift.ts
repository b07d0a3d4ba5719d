import type { ContinuityCanon } from "../../../common/board/canon.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { type DriftFlag, detectDecisionDrift } from "./decisionDrift.js";

/** A running agent that seems to go against a decision. */
export interface MidFlightDrift {
  /** The same for each finding about the same run and decision. */
  key: string;
  taskId: string;
  agent: string;
  flag: DriftFlag;
}

/**
 * Compares the output of running agents with the decisions. Findings are added to `seen`, so that
 * each is reported only once.
 */
export function detectMidFlightDrift({
  runs,
  canon,
  seen,
}: {
  runs: readonly Pick<RunRecord, "runId" | "taskId" | "agent" | "status" | "endedAt" | "tail">[];
  canon: ContinuityCanon | undefined;
  seen: Set<string>;
}): MidFlightDrift[] {
  const found: MidFlightDrift[] = [];
  for (const { runId, taskId, agent, status, endedAt, tail } of canon ? runs : []) {
    // Until its return is read, an ended run counts as running, and its output contains the return.
    if (status !== "running" || endedAt !== null) continue;
    for (const flag of detectDecisionDrift({ returnBody: tail, canon })) {
      const key = `${runId}::${flag.contradictedDecisionId}`;
      if (seen.has(key)) continue;
      seen.add(key);
      found.push({ key, taskId, agent, flag });
    }
  }
  return found;
}
