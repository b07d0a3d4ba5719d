import type { RecentTask } from "../newTask/recentTasks.js";
import type { ProjectRecord } from "../task/project/projectRecord.js";

const SHOWN = 8;

/** Tasks without a board have no number: each project is one. The newest comes first. */
export function recentProjects(projects: readonly ProjectRecord[]): RecentTask[] {
  return projects
    .slice(-SHOWN)
    .reverse()
    .map(({ id, title }) => ({ taskId: id, projectId: id, title }));
}
