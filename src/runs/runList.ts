/**
 * Lists of runs. They are read again and again, and between reads the main process pushes each run
 * that changes.
 */
import { isJsonObject } from "../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { normalizeFolderPath } from "../board/boardFolder.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { runNeedsAttention } from "./runStatus.js";

export const runListPollMs = 2000;

/** Shown while the runs of another board are still held. */
export const emptyRunList: readonly RunRecord[] = Object.freeze([]);

/** What a view knows of one board's runs. */
export interface RunStoreState {
  folder: string | null;
  records: readonly RunRecord[];
  /** The list was read at least once. */
  observed: boolean;
  lastSnapshotAt: number | null;
  /** Why the last read failed. */
  error: string | null;
}

export function initialRunStoreState(folder: string | null): RunStoreState {
  return { folder, records: emptyRunList, observed: false, lastSnapshotAt: null, error: null };
}

/** What any list needs of a record to show it. */
export function isRunRecordShape(value: unknown): value is RunRecord {
  if (!isJsonObject(value)) return false;
  const { runId, status, startedAt } = value;
  return (
    typeof runId === "string" &&
    runId !== "" &&
    typeof status === "string" &&
    typeof startedAt === "string"
  );
}

/**
 * Takes a list in that was read. Pushes are counted: a held record whose last push has at least the
 * list's sequence came after the list was asked for, and is newer than its copy there.
 */
export function mergeRunRecords(
  listed: readonly RunRecord[],
  held: readonly RunRecord[],
  sequence: number,
  lastPushes: ReadonlyMap<string, number>,
): RunRecord[] {
  const merged = new Map(listed.map((run) => [run.runId, run]));
  for (const run of held) {
    if ((lastPushes.get(run.runId) ?? 0) >= sequence) merged.set(run.runId, run);
  }
  return [...merged.values()];
}

/** Takes one pushed record in, at the end, unless the held one was observed later. */
export function mergeRunRecord(held: readonly RunRecord[], pushed: RunRecord): RunRecord[] {
  const present = held.find(({ runId }) => runId === pushed.runId);
  if (present && present.observedAtMs > pushed.observedAtMs) return [...held];
  return [...held.filter((run) => run !== present), pushed];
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
    .map((run) => ({ run, startedAt: Date.parse(run.startedAt) || 0 }))
    .sort((a, b) => b.startedAt - a.startedAt || (a.run.runId < b.run.runId ? -1 : 1))
    .map(({ run }) => run);
}

export function hasLiveRun(
  runs: readonly RunRecord[],
  boardFolder: string | null | undefined,
  taskId: string,
): boolean {
  return runsForBoard(runs, boardFolder).some(
    (run) => run.taskId === taskId && isLiveStatus(run.status),
  );
}

const FRESH_MS = 10_000;

/** Whether the list still says what runs now. */
export function runListFresh(
  lastReadAt: number | null,
  error: string | null,
  now: number,
): boolean {
  if (error !== null || lastReadAt === null) return false;
  return now >= lastReadAt && now - lastReadAt <= FRESH_MS;
}

export type RunListView = "all" | "active" | "attention";

/** Searches task, agent, copy, run and the task's title. */
export function filterRuns(
  runs: readonly RunRecord[],
  search: string,
  view: RunListView,
  packets: ReadonlyMap<string, Pick<PacketRecord, "title">>,
): RunRecord[] {
  const wanted = search.trim().toLowerCase();
  return runs.filter((run) => {
    if (view === "active" && !isLiveStatus(run.status)) return false;
    if (view === "attention" && !runNeedsAttention(run)) return false;
    const { taskId, agent, workspace, runId } = run;
    return [taskId, agent, workspace, runId, packets.get(taskId)?.title].some((text) =>
      (text ?? "").toLowerCase().includes(wanted),
    );
  });
}
