/*
 * Cuts a board snapshot and a list of runs down to the entries about a set of tasks, and then, if
 * wanted, down to one agent. Returns come from two lists of different shapes, which are turned
 * into one shape, merged by id and only then filtered. The output of `recordsOfTasks` is the input
 * of `recordsOfAgent`, which keeps the order and the merged returns as they are. Nothing here
 * changes the snapshot.
 */
import type {
  LatestLaneReturn,
  OpsSnapshot,
  RecentDispatch,
  RecentSignal,
  RecentWake,
} from "../../../common/board/opsSnapshot.js";
import { isProgressNote } from "../../../common/board/packet/returns.js";
import { returnWords } from "../../../common/board/packet/returnWords.js";
import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import { namesAgent } from "../../agents/assignee.js";
import { claimedState, taskDispatches } from "../../lanes/laneRecords.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";

/** An agent's return, from either of the snapshot's two lists. */
export interface CrewReturn {
  id: string;
  taskId: string;
  agent: string;
  state: string;
  verdict?: string | undefined;
  report?: string | undefined;
  next?: string | undefined;
  sourcePath?: string | undefined;
  at: string;
  /** When the console took it in, if that is known. Agents write their own times. */
  ingestedAt?: string;
  chainPosition?: number | undefined;
  /** Recorded, but not accepted as the answer to the agent's assignment. */
  isWithheld: boolean;
}

/** The entries of the board's record about some tasks, or about one agent's part in them. */
export interface CrewRecords {
  dispatches: readonly RecentDispatch[];
  wakes: readonly RecentWake[];
  returns: readonly CrewReturn[];
  liveRuns: readonly RunRecord[];
}

export function recordsOfTasks(
  ops: OpsSnapshot,
  runs: readonly RunRecord[],
  taskIds: ReadonlySet<string>,
): CrewRecords {
  // The entry's id is normalized before the lookup but the set isn't, so callers must pass ids
  // that are already normalized. An entry without a task never matches.
  const isOfTasks = ({ taskId }: { taskId?: string }) =>
    taskId !== undefined && taskIds.has(normalizeTaskId(taskId));
  const recent = ops.recentSignals
    .filter(isOfTasks)
    .map((signal) => recentReturn(signal, claimedState(ops, signal)));
  // A return can be in both lists, as `id` in one and `eventId` in the other. If both hold "e-1",
  // only the recent one is kept.
  const known = new Set(recent.map(({ id }) => id));
  const older = ops.latestLaneReturns
    .filter((entry) => isOfTasks(entry) && !known.has(entry.eventId))
    .map((entry) => returnOnRecord(entry, claimedState(ops, entry)));
  // Dispatches are grouped by task, in the order of the set, not sorted by time across tasks.
  // Progress notes are dropped last, judged by the claimed state instead of the one first
  // recorded.
  return {
    dispatches: [...taskIds].flatMap((taskId) => taskDispatches(ops, taskId)),
    wakes: ops.recentWakes.filter(isOfTasks),
    returns: [...recent, ...older].filter(({ state }) => !isProgressNote(state)),
    liveRuns: runs.filter((run) => isOfTasks(run) && isLiveStatus(run.status)),
  };
}

function recentReturn(signal: RecentSignal, state = signal.state): CrewReturn {
  const { id, taskId, agent, report, sourcePath, at, ingestedAt, chainPosition } = signal;
  return {
    ...{ id, taskId, agent, state, report, sourcePath, at, ingestedAt, chainPosition },
    verdict: returnWords(signal.verdict),
    next: returnWords(signal.next),
    isWithheld: signal.assignmentStatus !== undefined,
  };
}

/**
 * `said` still contains the entry's own state, so `state` must come after the spread to win. A
 * missing time becomes "", which sorts before every real one.
 */
function returnOnRecord(entry: LatestLaneReturn, state = entry.state ?? ""): CrewReturn {
  const { eventId: id, at = "", assignmentStatus, ...said } = entry;
  return { ...said, id, state, at, isWithheld: assignmentStatus !== undefined };
}

export function recordsOfAgent(
  { dispatches, wakes, returns, liveRuns }: CrewRecords,
  agentId: string,
  agentIds: readonly string[],
): CrewRecords {
  // Dispatches, wakes and returns may name an agent in other ways than by its id, so they are
  // matched against all ids. Live runs need the exact id.
  const isNamed = (name: string) => namesAgent(name, agentId, agentIds);
  return {
    dispatches: dispatches.filter((entry) => isNamed(entry.agentId ?? entry.agent)),
    wakes: wakes.filter((wake) => isNamed(wake.agentId) || isNamed(wake.agent)),
    returns: returns.filter(({ agent }) => isNamed(agent)),
    liveRuns: liveRuns.filter(({ agent }) => agent === agentId),
  };
}
