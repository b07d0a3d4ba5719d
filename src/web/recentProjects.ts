import type { RecentTask } from "../newTask/recentTasks.js";
import type { ProjectRecord } from "../project/projectRecord.js";

const SHOWN = 8;

/**
 * In a browser there is no board and tasks have no number, so each project counts as one task. The
 * newest comes first.
 */
export function recentProjects(projects: readonly ProjectRecord[]): RecentTask[] {
  return projects
    .slice(-SHOWN)
    .reverse()
    .map(({ id, title }) => ({ taskId: id, projectId: id, title }));
}
