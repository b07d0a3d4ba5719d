import { programNamedIn } from "../../../common/agents/agentPrograms.js";
import type { ContinuityCanon } from "../../../common/board/canon.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { stripTerminalEscapes } from "../../lib/cleanOutput.js";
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
    for (const flag of detectDecisionDrift({ returnBody: saidIn(tail, agent), canon })) {
      const key = `${runId}::${flag.contradictedDecisionId}`;
      if (seen.has(key)) continue;
      seen.add(key);
      found.push({ key, taskId, agent, flag });
    }
  }
  return found;
}

/**
 * Codex also prints the files that it reads, which may quote the decision. Its own words stand below
 * a line `codex`.
 */
function saidIn(tail: string, agent: string): string {
  if (programNamedIn(agent) !== "codex") return tail;
  const parts = stripTerminalEscapes(tail).split(/^(codex|exec|apply patch)\n/m);
  return parts.filter((_, at) => parts[at - 1] === "codex").join("");
}
