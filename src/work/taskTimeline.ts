import type { AgentProfile } from "../../common/agents/agents.js";
import type { OverrideCause, TaskTimes } from "../../common/board/opsSnapshot.js";
import { acceptedStates } from "../../common/board/packet/states.js";
import type { TaskStep } from "../../common/board/taskSteps.js";
import { followsDispatch, type RunRecord, type RunStatus } from "../../common/runs/runs.js";
import { nameOnBoard } from "../agents/agentNames.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";

/** One event of a task, and how Ostrand knows about it. */
export type TimelineEntry = {
  /** The time of the event. Empty if it isn't known. */
  at: string;
  provenance: string;
} & (
  | { kind: "request"; actor?: string; text: string }
  /** `isAgain` is set when the agent had the task before. */
  | { kind: "dispatch"; actor?: string; isAgain?: boolean }
  | { kind: "liveness"; actor?: string; status: RunStatus }
  | { kind: "measurement"; measurement: { label: string; value: string } }
  | { kind: "verify"; verify: TimelineVerify }
  /** `hasRun` is set when a run that ended normally brought it. */
  | {
      kind: "return";
      actor?: string;
      hasRun: boolean;
      isUnfinished?: boolean | undefined;
      question?: string | undefined;
    }
  | { kind: "note"; actor: string; text: string }
  | { kind: "move"; actor?: string }
  | { kind: "changes"; actor?: string; reason?: string }
  | { kind: "accept"; actor?: string; override?: true; cause?: OverrideCause | undefined }
  | { kind: "merge"; actor?: string }
);

export interface TimelineVerify {
  verified: boolean;
  /** How many records were checked. */
  checked?: number;
}

export interface TimelineOptions {
  /** What the operator asked for, or what the agent `proposer` proposed. */
  request?: string;
  proposer?: string | undefined;
  verify?: TimelineVerify;
  acceptedWithOverride?: boolean;
  overrideCause?: OverrideCause | undefined;
  createdAt?: string | null | undefined;
  times?: TaskTimes | undefined;
  /** What the record tells, in its order. Empty without a record. */
  steps?: readonly TaskStep[];
  /** The task's runs, a live one or else the newest first. */
  runs?: readonly RunRecord[];
  /** The agents of the board, to look up their names. */
  agents?: readonly Pick<AgentProfile, "id" | "name">[] | undefined;
}

export function taskTimeline(row: LedgerRow, options: TimelineOptions): TimelineEntry[] {
  const { request, proposer, verify, createdAt, agents } = options;
  const entries: TimelineEntry[] = [];
  if (request?.trim()) {
    const asked = { kind: "request", at: createdAt ?? "", text: request.trim() } as const;
    entries.push(
      proposer
        ? { ...asked, provenance: "packet:proposal", actor: nameOnBoard(proposer, agents) }
        : { ...asked, provenance: "packet:objective" },
    );
  }
  const acts = options.steps?.length
    ? recordedActs(row, options.steps, options)
    : knownActs(row, options);
  // What isn't an act itself stands before the operator's verdict, if that still holds.
  const verdict = acts.findLastIndex(({ kind }) => kind === "accept");
  const until = verdict < 0 || !acceptedStates.has(row.state) ? acts.length : verdict;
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
  { state }: LedgerRow,
  steps: readonly TaskStep[],
  options: TimelineOptions,
): TimelineEntry[] {
  const { agents, runs = [] } = options;
  const runOf = runsOfDispatches(steps, runs);
  const actorOf = ({ agent }: { agent?: string | undefined }) =>
    agent ? { actor: nameOnBoard(agent, agents) } : {};
  const given = new Set<string | undefined>();
  const acts = steps.flatMap((step, index): TimelineEntry[] => {
    const { at, agent } = step;
    const about = { at, provenance: PROVENANCES[step.kind], ...actorOf(step) };
    switch (step.kind) {
      case "dispatch": {
        const isAgain = given.has(agent);
        given.add(agent);
        const entry = { ...about, kind: step.kind, ...(isAgain && { isAgain }) };
        const run = runOf.get(step);
        const next = steps.slice(index + 1).find((later) => later.agent === agent);
        const isTold = next?.kind === "return" && hasBroughtReturn(run);
        return run && !isTold ? [entry, runEntry(run, actorOf(run))] : [entry];
      }
      case "return": {
        const dispatch = steps
          .slice(0, index)
          .findLast((before) => before.agent === agent && before.kind !== "return");
        const hasRun = dispatch !== undefined && hasBroughtReturn(runOf.get(dispatch));
        const { kind, isUnfinished, question } = step;
        return [{ ...about, kind, hasRun, isUnfinished, question }];
      }
      case "note": {
        const { kind, to, text } = step;
        return [{ ...about, kind, actor: nameOnBoard(to, agents), text }];
      }
      case "changes":
        return [{ ...about, kind: step.kind, ...(step.reason && { reason: step.reason }) }];
      case "accept": {
        const { kind, cause } = step;
        return step.override
          ? [{ ...about, kind, override: true, cause, provenance: "chain:accept_override" }]
          : [{ ...about, kind }];
      }
      default:
        return [{ ...about, kind: step.kind }];
    }
  });
  const isTold = steps.some(({ kind }) => kind === "accept" || kind === "merge");
  const isOnlyWritten = acceptedStates.has(state) && !isTold;
  return isOnlyWritten ? [...acts, acceptEntry(state, options)] : acts;
}

const PROVENANCES: Readonly<Record<TaskStep["kind"], string>> = {
  dispatch: "chain:dispatch",
  return: "chain:return",
  note: "chain:steer",
  changes: "chain:request_changes",
  move: "chain:reassign",
  accept: "chain:accept",
  merge: "chain:promotion",
};

/** The run that tells most of each dispatch. */
function runsOfDispatches(
  steps: readonly TaskStep[],
  runs: readonly RunRecord[],
): ReadonlyMap<TaskStep, RunRecord> {
  const runOf = new Map<TaskStep, RunRecord>();
  for (const run of runs) {
    const dispatch = steps.findLast(
      (step) =>
        step.kind === "dispatch" &&
        step.agent === run.agent &&
        followsDispatch(run, { id: step.dispatchId, at: step.at }),
    );
    if (dispatch && !runOf.has(dispatch)) runOf.set(dispatch, run);
  }
  return runOf;
}

/** Otherwise the return came from elsewhere, such as the agent's own terminal. */
function hasBroughtReturn(run: RunRecord | undefined): boolean {
  return run?.status === "exited" && run.returnLane !== null;
}

function runEntry(
  { status, startedAt, endedAt }: RunRecord,
  actor: { actor?: string },
): TimelineEntry {
  const at = endedAt ?? startedAt;
  return { kind: "liveness", at, provenance: "machine:liveness", ...actor, status };
}

function acceptEntry(
  state: string,
  { times, acceptedWithOverride, overrideCause: cause }: TimelineOptions,
): TimelineEntry {
  const accept = { kind: "accept", at: times?.accepted ?? "" } as const;
  return acceptedWithOverride
    ? { ...accept, provenance: "chain:accept_override", override: true, cause }
    : { ...accept, provenance: `chain:state:${state}` };
}

/** What is known of a task without a record. */
function knownActs(
  { state, standing, chainTruth, ownerName, lastRun: run }: LedgerRow,
  options: TimelineOptions,
): TimelineEntry[] {
  const { times, agents } = options;
  const actorOf = (agent: string | undefined) => {
    const actor = agent ? nameOnBoard(agent, agents) : ownerName;
    return actor ? { actor } : {};
  };
  const acts: TimelineEntry[] = [];
  // Not the State, since a task can be parked before anybody has instructions.
  if (run || standing.stage !== "new") {
    const provenance = `chain:state:${chainTruth.state}`;
    const at = times?.dispatched ?? "";
    acts.push({ kind: "dispatch", at, provenance, ...actorOf(times?.dispatchedTo) });
  }
  if (run) acts.push(runEntry(run, actorOf(run.agent)));
  if (acceptedStates.has(state)) acts.push(acceptEntry(state, options));
  return acts;
}
