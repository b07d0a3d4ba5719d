import type { TaskTimes } from "../../common/board/opsSnapshot.js";
import { acceptedStates, preDispatchStates } from "../../common/board/packet/states.js";
import type { RunStatus } from "../../common/runs/runs.js";
import type { LedgerRow } from "../board/ledger/ledgerRow.js";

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
}

export function taskTimeline(
  row: LedgerRow,
  { request, verify, acceptedWithOverride, createdAt, times }: TimelineOptions,
): TimelineEntry[] {
  const { state, chainTruth, lastRun: run, burn } = row;
  const actor = row.ownerName ? { actor: row.ownerName } : {};
  const entries: TimelineEntry[] = [];
  if (request?.trim()) {
    const at = createdAt ?? "";
    entries.push({ kind: "request", at, provenance: "packet:objective", text: request.trim() });
  }
  const provenance = `chain:state:${chainTruth.state}`;
  const dispatch = { kind: "dispatch", at: times?.dispatched ?? "", provenance, ...actor } as const;
  if (run) {
    const { status, startedAt, endedAt } = run;
    const at = endedAt ?? startedAt;
    const liveness = { kind: "liveness", at, provenance: "machine:liveness", ...actor } as const;
    // After a request for changes, the agent was put on the task again and hasn't run since.
    const isEarlier = Date.parse(startedAt) < Date.parse(dispatch.at);
    const events = [dispatch, { ...liveness, status }];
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
