import type { AgentProfile } from "../../common/agents/agents.js";
import type { OpsSnapshot, TaskTimes } from "../../common/board/opsSnapshot.js";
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
  /** `isAgain` is set when the operator has asked for changes before. */
  | { kind: "dispatch"; actor?: string; isAgain?: boolean }
  | { kind: "liveness"; actor?: string; status: RunStatus }
  | { kind: "measurement"; measurement: { label: string; value: string } }
  | { kind: "verify"; verify: TimelineVerify }
  | { kind: "changes"; actor?: string; reason?: string }
  | { kind: "accept"; actor?: string; override?: true }
  | { kind: "merge"; actor?: string }
);

export interface TimelineVerify {
  verified: boolean;
  /** How many records were checked. */
  checked?: number;
}

/** What the record says about the task. */
type RecordedHistory = Pick<
  OpsSnapshot,
  "laneAssignments" | "changeRequests" | "acceptedTasks" | "promotions"
>;

interface TimelineOptions {
  /** What the operator asked for. */
  request?: string;
  verify?: TimelineVerify;
  acceptedWithOverride?: boolean;
  createdAt?: string | null | undefined;
  times?: TaskTimes | undefined;
  record?: RecordedHistory | null;
  /** The agents of the board, to look up their names. */
  agents?: readonly Pick<AgentProfile, "id" | "name">[] | undefined;
}

export function taskTimeline(row: LedgerRow, options: TimelineOptions): TimelineEntry[] {
  const { request, verify, createdAt } = options;
  const entries: TimelineEntry[] = [];
  if (request?.trim()) {
    const at = createdAt ?? "";
    entries.push({ kind: "request", at, provenance: "packet:objective", text: request.trim() });
  }
  const acts = recordedActs(row, options);
  // What isn't an act itself stands before the operator's verdict.
  const verdict = acts.findIndex(({ kind }) => kind === "accept");
  const until = verdict < 0 ? acts.length : verdict;
  entries.push(...acts.slice(0, until));
  const { tokens } = row.burn;
  if (tokens !== null) {
    const measurement = { label: "Spend", value: `${tokens.toLocaleString()} tokens (measured)` };
    entries.push({ kind: "measurement", at: "", provenance: "machine:burn", measurement });
  }
  if (verify) entries.push({ kind: "verify", at: "", provenance: "chain:verify", verify });
  return [...entries, ...acts.slice(until)];
}

/** What the operator and the agents did, in the order of the record. */
function recordedActs(
  { taskId, state, chainTruth, ownerName, lastRun: run }: LedgerRow,
  { acceptedWithOverride, times, record, agents }: TimelineOptions,
): TimelineEntry[] {
  const isOwn = (entry: { taskId: string }) => entry.taskId === taskId;
  const changes = record?.changeRequests.filter(isOwn) ?? [];
  const merges = record?.promotions.filter(isOwn) ?? [];
  const accepted = record?.acceptedTasks.find(isOwn);
  const named = (agent: string | undefined) => (agent ? { actor: nameOnBoard(agent, agents) } : {});
  // The task may have been given to another agent since.
  const actorOf = (agent: string | undefined) =>
    agent || !ownerName ? named(agent) : { actor: ownerName };

  const lanes = record?.laneAssignments.filter(isOwn) ?? [];
  // Without the record, only the newest dispatch is known.
  const newest = {
    agent: times?.dispatchedTo,
    assignedAt: times?.dispatched ?? "",
    chainPosition: 0,
  };
  const given = lanes.length > 0 ? lanes : [newest];
  const acts: [position: number, entry: TimelineEntry][] = [];
  for (const { agent, assignedAt: at, chainPosition } of given) {
    if (!run && preDispatchStates.has(state)) break;
    const isAgain = changes.some(
      (request) => request.chainPosition < chainPosition && request.agent === agent,
    );
    const provenance = `chain:state:${chainTruth.state}`;
    const dispatch = { kind: "dispatch", at, provenance, ...actorOf(agent) } as const;
    acts.push([chainPosition, { ...dispatch, ...(isAgain && { isAgain }) }]);
  }
  if (run) {
    const { status, startedAt, endedAt, agent } = run;
    const lane = given.find((each) => each.agent === agent) ?? given[0] ?? newest;
    // After a request for changes, the agent was put on the task again and hasn't run since. What it
    // returned led to that request.
    const isEarlier = Date.parse(startedAt) < Date.parse(lane.assignedAt);
    const answer = changes.findLast(
      (request) => request.agent === agent && request.chainPosition < lane.chainPosition,
    );
    const position = isEarlier ? (answer ?? lane).chainPosition - 0.5 : lane.chainPosition + 0.5;
    const at = endedAt ?? startedAt;
    const seen = { at, provenance: "machine:liveness", ...actorOf(agent), status };
    acts.push([position, { kind: "liveness", ...seen }]);
  }
  for (const { agent, reason, at = "", chainPosition } of changes) {
    const asked = { ...named(agent), ...(reason && { reason }) };
    acts.push([
      chainPosition,
      { kind: "changes", at, provenance: "chain:request_changes", ...asked },
    ]);
  }
  for (const { agent, at, chainPosition } of merges) {
    acts.push([
      chainPosition,
      { kind: "merge", at, provenance: "chain:promotion", ...named(agent) },
    ]);
  }
  if (acceptedStates.has(state) && !accepted?.byMerge) {
    const accept = {
      kind: "accept",
      at: times?.accepted ?? "",
      ...named(accepted?.agent),
    } as const;
    acts.push([
      accepted?.chainPosition ?? Number.POSITIVE_INFINITY,
      acceptedWithOverride
        ? { ...accept, provenance: "chain:accept_override", override: true }
        : { ...accept, provenance: `chain:state:${state}` },
    ]);
  }
  return acts.sort(([a], [b]) => a - b).map(([, entry]) => entry);
}
