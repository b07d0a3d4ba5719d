/*
 * Merges the board's packets and projects into one short list of tasks. Packets fill a map first,
 * then projects add their id, a later time, or a task that has no packet. The map's upper-case
 * keys join the two sources, and the sorted result is cut to the limit.
 */
import type { PacketRecord } from "../board/packetRecord.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { tasksOfProject } from "../project/tasksOfProject.js";

export interface RecentTask {
  taskId: string;
  title: string;
  projectId?: string;
  /** The time of the last event, in ISO 8601. */
  at?: string;
}

const SHOWN = 8;

/** The board's tasks, newest first. Without its file, a task has the title of its project. */
export function recentTaskList(
  packets: readonly PacketRecord[],
  projects: readonly ProjectRecord[],
  limit = SHOWN,
): RecentTask[] {
  // Only the key is in upper case; `taskId` keeps the packet's spelling.
  const tasks = new Map<string, RecentTask>();
  for (const packet of packets) {
    tasks.set(packet.id.toUpperCase(), {
      taskId: packet.id,
      title: packet.title.trim() || packet.id,
      at: packetRecentAt(packet),
    });
  }
  for (const project of projects) {
    if (project.isDogfood) continue;
    // The latest event of any crew member counts for every task of the project.
    const projectAt = latest(project.crewStatus?.map(({ lastEventAt }) => isoTime(lastEventAt)));
    for (const taskId of tasksOfProject(project)) {
      const task = tasks.get(taskId);
      // If two projects name the same task, the first title stays, the last project's id wins, and
      // the later time is kept.
      tasks.set(taskId, {
        taskId: task?.taskId ?? taskId,
        title: task?.title ?? (project.title.trim() || taskId),
        projectId: project.id,
        at: latest([task?.at, projectAt]),
      });
    }
  }
  return [...tasks.values()].sort(newestFirst).slice(0, limit);
}

function packetRecentAt(packet: PacketRecord): string | undefined {
  // Takes the first usable time, not the latest. A file time of 0 counts as none.
  return (
    isoTime(packet.lastSignal?.at) ??
    isoTime(packet.created) ??
    isoTime(packet.mtimeMs && packet.mtimeMs > 0 ? packet.mtimeMs : null)
  );
}

function newestFirst(a: RecentTask, b: RecentTask): number {
  // An empty string sorts below any date, so undated tasks come last.
  const [timeA, timeB] = [a.at ?? "", b.at ?? ""];
  if (timeA !== timeB) return timeA < timeB ? 1 : -1;
  return a.taskId < b.taskId ? 1 : -1;
}

/**
 * ISO times in UTC sort correctly as text. An empty or missing list gives undefined.
 */
function latest(times: readonly (string | undefined)[] = []): string | undefined {
  return times
    .filter((time) => time !== undefined)
    .sort()
    .at(-1);
}

/**
 * `new Date(null)` would mean 1970, so a missing time becomes NaN instead. The check must precede
 * `toISOString`, which throws on an invalid date.
 */
function isoTime(time: string | number | null | undefined): string | undefined {
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}
