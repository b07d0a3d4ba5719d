import { useMemo } from "react";
import type { PacketRecord } from "../board/packetRecord.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import type { ChainRecordRow } from "./chainRecordRow.js";
import { missionToRecords } from "./missionRows.js";
import { taskFileToRecord } from "./taskFileRow.js";

interface BoardTasks {
  folderPath: string;
  packets: readonly PacketRecord[];
}

export interface ChainRecords {
  /** Newest first. Null until some could be read. */
  records: readonly ChainRecordRow[] | null;
  /** More rows will follow, since a long project takes time to read. */
  isFirstRead: boolean;
  stats: ChainRecordStats | null;
  /** Why the project's log couldn't be read. The last rows stay. */
  error: string | null;
  projectRows: number | null;
  /** Why the task files couldn't be read. The last rows stay. */
  tasksError: string | null;
  taskRows: number | null;
  refresh: () => void;
}

export interface ChainRecordStats {
  totalRecords: number;
  newestAt: string | undefined;
  oldestAt: string | undefined;
}

/** Null without an open board. The object stays the same until a task's file changes. */
export function useBoardTasks({
  folderPath,
  packets,
}: {
  folderPath: string | null;
  packets: readonly PacketRecord[];
}): BoardTasks | null {
  return useMemo(
    () => (folderPath === null ? null : { folderPath, packets }),
    [folderPath, packets],
  );
}

/** The events of the board's tasks and of its latest project, in one list. */
export function useChainRecords({
  boardFolderPath,
  boardTasks,
}: {
  boardFolderPath: string | null;
  boardTasks: BoardTasks | null;
}): ChainRecords {
  const project = useKeyedBridgeRead(boardFolderPath, readProjectRows);
  const tasks = useKeyedBridgeRead(boardTasks, readTaskRows, { identity: folderOf });
  const isFirstRead = [project, tasks].some(
    ({ reading, value, error }) => reading && value === null && error === null,
  );
  const records = useMemo(
    () =>
      project.value || tasks.value
        ? mergeRows([...(project.value ?? []), ...(tasks.value ?? [])])
        : null,
    [project.value, tasks.value],
  );
  return {
    records,
    isFirstRead,
    stats: records && {
      totalRecords: records.length,
      newestAt: records[0]?.at,
      oldestAt: records.at(-1)?.at,
    },
    error: project.error,
    projectRows: project.value?.length || null,
    tasksError: tasks.error,
    taskRows: tasks.value?.length || null,
    refresh() {
      project.refresh();
      tasks.refresh();
    },
  };
}

function folderOf({ folderPath }: BoardTasks): string {
  return folderPath;
}

async function readProjectRows(boardFolderPath: string): Promise<ChainRecordRow[] | null> {
  const bridge = getTavrinBridge();
  if (!bridge) return null;
  try {
    const mission = await bridge.missionLoadMostRecent(boardFolderPath);
    return mission ? await missionToRecords(mission) : [];
  } catch (error) {
    console.error("[useChainRecords] fetch failed", error);
    throw error;
  }
}

/** A file that didn't change keeps its packet object, and therefore also its row. */
const taskRows = new WeakMap<PacketRecord, ChainRecordRow>();

export async function readTaskRows({ packets }: Pick<BoardTasks, "packets">) {
  return await Promise.all(
    packets.map(async (packet) => {
      const row = taskRows.get(packet) ?? (await taskFileToRecord(packet));
      taskRows.set(packet, row);
      return row;
    }),
  );
}

/** Newest first. Rows with an invalid time come last. */
export function mergeRows(rows: readonly ChainRecordRow[]): ChainRecordRow[] {
  const timeOf = ({ at }: ChainRecordRow) => {
    const ms = Date.parse(at);
    return Number.isNaN(ms) ? Number.NEGATIVE_INFINITY : ms;
  };
  return rows
    .map((row) => ({ row, ms: timeOf(row) }))
    .sort((a, b) => (a.ms === b.ms ? 0 : b.ms - a.ms))
    .map(({ row }) => row);
}
