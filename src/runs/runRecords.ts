/**
 * Functions for lists of runs. The list is read regularly, and between two reads the main process
 * sends each run that changes.
 */
import { safeAgentSlug } from "../../common/board/lanes.js";
import type { Stage } from "../../common/board/standing.js";
import { addTo } from "../../common/lib/groups.js";
import { isJsonObject } from "../../common/lib/json.js";
import {
  byNewestRun,
  followsDispatch,
  isLiveStatus,
  RUN_STATUSES,
  type RunRecord,
} from "../../common/runs/runs.js";
import { normalizeFolderPath } from "../board/normalizeFolderPath.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { keepList, keepUnchanged } from "../lib/keepUnchanged.js";
import { runNeedsAttention } from "./runTexts.js";

/** Checks only the fields that every list needs. */
export function isRunRecordShape(value: unknown): value is RunRecord {
  if (!isJsonObject(value)) return false;
  const { runId, status, startedAt } = value;
  return (
    typeof runId === "string" &&
    runId !== "" &&
    RUN_STATUSES.some((known) => known === status) &&
    typeof startedAt === "string"
  );
}

/**
 * A run counts as running until its return was read, because before that nobody knows whether there
 * is one.
 */
export function untilReturnIsRead(run: RunRecord): RunRecord {
  return run.awaitsReturn ? { ...run, status: "running" } : run;
}

/**
 * Combines a list that was just read with the current one. `newer` holds the runs that changed
 * after the list was requested: for these, the current data is kept, even if the new list doesn't
 * contain them.
 */
export function mergeRunRecords(
  listed: readonly RunRecord[],
  held: readonly RunRecord[],
  newer: ReadonlySet<string>,
): RunRecord[] {
  const merged = new Map(listed.map((run) => [run.runId, run]));
  for (const run of held) if (newer.has(run.runId)) merged.set(run.runId, run);
  return [...merged.values()];
}

/** Adds a changed run at the end, unless the current data about it is newer. */
export function mergeRunRecord(held: readonly RunRecord[], pushed: RunRecord): RunRecord[] {
  const present = held.find(({ runId }) => runId === pushed.runId);
  if (present && present.observedAtMs > pushed.observedAtMs) return [...held];
  return [...held.filter((run) => run !== present), pushed];
}

/** An agent's newest run with the instructions of this dispatch. `runs` begin with the newest. */
export function runWith(
  dispatch: { id: string; at: string } | undefined,
  runs: readonly RunRecord[] | null,
  { taskId, agent }: Pick<RunRecord, "taskId" | "agent">,
): RunRecord | undefined {
  const slug = safeAgentSlug(agent);
  return runs?.find(
    (run) =>
      run.taskId === taskId &&
      safeAgentSlug(run.agent) === slug &&
      (!dispatch || followsDispatch(run, dispatch)),
  );
}

/** Newest first. */
export function runsForBoard(
  runs: readonly RunRecord[],
  boardFolder: string | null | undefined,
): RunRecord[] {
  if (!boardFolder) return [];
  const folder = normalizeFolderPath(boardFolder);
  return runs
    .filter(({ boardFolderPath }) => normalizeFolderPath(boardFolderPath) === folder)
    .sort(byNewestRun);
}

/**
 * Keeps the existing object of each run that has ended, although it was read again, so that nothing
 * is re-rendered for it.
 */
export function keepEnded(
  held: readonly RunRecord[],
  next: readonly RunRecord[],
): readonly RunRecord[] {
  return keepRuns(held, next, (known, run) => {
    if (isLiveStatus(run.status)) return false;
    const { observedAtMs, lastWriteAgeSec } = known;
    return keepUnchanged(known, { ...run, observedAtMs, lastWriteAgeSec }) === known;
  });
}

/** Keeps the existing object of each run whose output is all that changed. */
export function keepQuiet(
  held: readonly RunRecord[],
  next: readonly RunRecord[],
): readonly RunRecord[] {
  return keepRuns(held, next, (known, run) => withoutOutput(known) === withoutOutput(run));
}

function keepRuns(
  held: readonly RunRecord[],
  next: readonly RunRecord[],
  isSame: (known: RunRecord, run: RunRecord) => boolean,
): readonly RunRecord[] {
  const heldRuns = new Map(held.map((run) => [run.runId, run]));
  const runs = next.map((run) => {
    const known = heldRuns.get(run.runId);
    return known && isSame(known, run) ? known : run;
  });
  return keepList(held, runs);
}

function withoutOutput(run: RunRecord): string {
  const { status, exitCode, workspace, startedAt, endedAt, waitMessage, failureReason } = run;
  const hasWritten = Boolean(run.childBytes);
  return JSON.stringify([
    [status, exitCode, hasWritten, workspace, run.returnLane, run.returnProblem],
    [startedAt, endedAt, waitMessage, failureReason],
  ]);
}

/**
 * The runs of each task, the live ones first. Otherwise they keep their order, newest first. If the
 * clock was set back, a live run can look older than one that has ended.
 */
export function runsByTask(
  boardRuns: readonly RunRecord[],
): ReadonlyMap<string, readonly RunRecord[]> {
  const tasks = new Map<string, RunRecord[]>();
  const isLive = ({ status }: RunRecord) => isLiveStatus(status);
  for (const run of [...boardRuns.filter(isLive), ...boardRuns.filter((run) => !isLive(run))]) {
    addTo(tasks, run.taskId, run);
  }
  return tasks;
}

const FRESH_MS = 10_000;

/** Whether the list is recent enough to say what is running now. */
export function runListFresh(
  lastReadAt: number | null,
  error: string | null,
  now: number,
): boolean {
  if (error !== null || lastReadAt === null) return false;
  return now >= lastReadAt && now - lastReadAt <= FRESH_MS;
}

export type RunListView = "all" | "active" | "attention";

/** Puts live runs at the top, where the operator looks for the button to stop one. */
export function liveFirst(runs: readonly RunRecord[]): RunRecord[] {
  const isLive = ({ status }: RunRecord) => isLiveStatus(status);
  return [...runs.filter(isLive), ...runs.filter((run) => !isLive(run))];
}

/** The stage of the lane in which the run worked. Undefined if the board doesn't know it. */
export type StageOfRun = (run: RunRecord) => Stage | undefined;

interface SearchedNames {
  packetsById: ReadonlyMap<string, Pick<PacketRecord, "title">>;
  /** The agent's name on the board. */
  nameOf: (agent: string) => string;
  stageOf?: StageOfRun | undefined;
}

/** Searches in the task's id and title, the agent, the isolated copy and the run's id. */
export function filterRuns(
  runs: readonly RunRecord[],
  search: string,
  view: RunListView,
  { packetsById, nameOf, stageOf }: SearchedNames,
): RunRecord[] {
  const wanted = search.trim().toLowerCase();
  return runs.filter((run) => {
    if (view === "active" && !isLiveStatus(run.status)) return false;
    if (view === "attention" && !runNeedsAttention(run, stageOf?.(run))) return false;
    const { taskId, agent, workspace, runId } = run;
    const texts = [taskId, agent, nameOf(agent), workspace, runId, packetsById.get(taskId)?.title];
    return texts.some((text) => (text ?? "").toLowerCase().includes(wanted));
  });
}
