import type { ContinuityCanon } from "../../../common/board/canon.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { type DriftFlag, detectDecisionDrift } from "./decisionDrift.js";

/** An agent at work that seems to go against a decision. */
export interface MidFlightDrift {
  /** The same for the same run and decision. */
  key: string;
  taskId: string;
  agent: string;
  flag: DriftFlag;
}

/** Holds what running agents print against the decisions. `seen` grows: each is told once. */
export function detectMidFlightDrift({
  runs,
  canon,
  seen,
}: {
  runs: readonly Pick<RunRecord, "runId" | "taskId" | "agent" | "status" | "tail">[];
  canon: ContinuityCanon | undefined;
  seen: Set<string>;
}): MidFlightDrift[] {
  const found: MidFlightDrift[] = [];
  for (const { runId, taskId, agent, status, tail } of canon ? runs : []) {
    if (status !== "running") continue;
    for (const flag of detectDecisionDrift({ returnBody: tail, canon })) {
      const key = `${runId}::${flag.contradictedDecisionId}`;
      if (seen.has(key)) continue;
      seen.add(key);
      found.push({ key, taskId, agent, flag });
    }
  }
  return found;
}
