import type { AgentProfile } from "../../common/agents/agents.js";
import type { TaskTimes } from "../../common/board/opsSnapshot.js";
import { acceptedStates, preDispatchStates } from "../../common/board/packet/states.js";
import type { RunStatus } from "../../common/runs/runs.js";
import { nameOnBoard } from "../agents/agentNames.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";

/** One event of a task, and how Ostrand knows about it. */
export type TimelineEntry = {
  /** The time of the event. Empty if it isn't known. */
  at: string;
  provenance: string;
} & (
  | { kind: "request"; text: string }
  | { kind: "dispatch"; actor?: string }
  | { kind: "liveness"; actor?: string; status: RunStatus }
  | { kind: "measurement"; measurement: { label: string; value: string } }
  | { kind: "verify"; verify: TimelineVerify }
  | { kind: "accept"; override?: true }
);

export interface TimelineVerify {
  verified: boolean;
  /** How many records were checked. */
  checked?: number;
}

interface TimelineOptions {
  /** What the operator asked for. */
  request?: string;
  verify?: TimelineVerify;
  acceptedWithOverride?: boolean;
  createdAt?: string | null | undefined;
  times?: TaskTimes | undefined;
  /** The agents of the board, to look up their names. */
  agents?: readonly Pick<AgentProfile, "id" | "name">[] | undefined;
}

export function taskTimeline(
  row: LedgerRow,
  { request, verify, acceptedWithOverride, createdAt, times, agents }: TimelineOptions,
): TimelineEntry[] {
  const { state, chainTruth, lastRun: run, burn } = row;
  // The task may have been given to another agent since.
  const actorOf = (agent: string | undefined) => {
    const actor = agent ? nameOnBoard(agent, agents) : row.ownerName;
    return actor ? { actor } : {};
  };
  const entries: TimelineEntry[] = [];
  if (request?.trim()) {
    const at = createdAt ?? "";
    entries.push({ kind: "request", at, provenance: "packet:objective", text: request.trim() });
  }
  const provenance = `chain:state:${chainTruth.state}`;
  const dispatch = {
    kind: "dispatch",
    at: times?.dispatched ?? "",
    provenance,
    ...actorOf(times?.dispatchedTo),
  } as const;
  if (run) {
    const { status, startedAt, endedAt, agent } = run;
    const liveness = {
      kind: "liveness",
      at: endedAt ?? startedAt,
      provenance: "machine:liveness",
      ...actorOf(agent),
      status,
    } as const;
    // After a request for changes, the agent was put on the task again and hasn't run since.
    const isEarlier = Date.parse(startedAt) < Date.parse(dispatch.at);
    const events = [dispatch, liveness];
    entries.push(...(isEarlier ? events.reverse() : events));
  } else if (!preDispatchStates.has(state)) {
    entries.push(dispatch);
  }
  if (burn.tokens !== null) {
    const value = `${burn.tokens.toLocaleString()} tokens (measured)`;
    const measurement = { label: "Spend", value };
    entries.push({ kind: "measurement", at: "", provenance: "machine:burn", measurement });
  }
  if (verify) entries.push({ kind: "verify", at: "", provenance: "chain:verify", verify });
  if (acceptedStates.has(state)) {
    const at = times?.accepted ?? "";
    entries.push(
      acceptedWithOverride
        ? { kind: "accept", at, provenance: "chain:accept_override", override: true }
        : { kind: "accept", at, provenance: `chain:state:${state}` },
    );
  }
  return entries;
}
