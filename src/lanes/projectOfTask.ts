import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot, RecentDispatch } from "../../common/board/opsSnapshot.js";
import { factsByTask } from "../../common/board/standing.js";
import { mentionsProject } from "../project/mentionsProject.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { isOfBoard, latestTaskOf, tasksOfProject } from "../project/tasksOfProject.js";
import { acceptedWork } from "./acceptedWork.js";
import { latestDispatchFor, taskDispatches } from "./laneRecords.js";
import { normalizeTaskId } from "./laneTarget.js";

/**
 * The note of each dispatch from a project begins with this text, which identifies the project
 * later.
 */
export function projectNote(projectId: string, words: string): string {
  return `Project ${projectId}: ${words}`;
}

export function projectOfNote(note: string | undefined): string | undefined {
  return /\bProject ([^\s:]+):/.exec(note ?? "")?.[1];
}

/**
 * The board's tasks that belong to a project. A project made for certain tasks knows them. For
 * others, similar wording counts too, unless another project sent the task.
 */
export function projectTaskIds(
  project: ProjectRecord,
  { recentDispatches, openLaneDispatches }: OpsSnapshot,
): ReadonlySet<string> {
  const isMeant = (dispatch: RecentDispatch) => {
    const named = projectOfNote(dispatch.note);
    if (named !== undefined) return named === project.id;
    return (
      project.taskId === undefined &&
      (dispatch.title === project.title ||
        mentionsProject(dispatch.title, project) ||
        mentionsProject(dispatch.packetPath, project))
    );
  };
  const dispatched = [...recentDispatches, ...openLaneDispatches].filter(isMeant);
  return new Set([
    ...tasksOfProject(project),
    ...dispatched.map(({ taskId }) => normalizeTaskId(taskId)),
  ]);
}

/** The project that a task belongs to, even if its agents have since received another task. */
export function projectOfTask(
  projects: readonly ProjectRecord[],
  { boardFolderPath, ops }: { boardFolderPath: string | null; ops: OpsSnapshot | null },
  task: string,
): ProjectRecord | undefined {
  const taskId = normalizeTaskId(task);
  const onBoard = projects.filter(
    (project) => !project.isDogfood && isOfBoard(project, boardFolderPath),
  );
  const senders = ops ? taskDispatches(ops, taskId).map(({ note }) => projectOfNote(note)) : [];
  return (
    onBoard.find((project) => tasksOfProject(project).includes(taskId)) ??
    onBoard.find(({ id }) => senders.includes(id))
  );
}

/** A reassignment gave the agent this task, and it has no instructions since. */
export function isGivenAnew(ops: OpsSnapshot, taskId: string, agentId: string): boolean {
  const { lanes } = factsByTask(ops)(taskId);
  const lane = lanes.find(({ agent }) => agent === safeAgentSlug(agentId));
  return lane !== undefined && lane.dispatchId === undefined;
}

/** The project's latest task, if the agent has no instructions for it and can still get them. */
export function taskToSend(
  project: ProjectRecord,
  agentId: string,
  ops: OpsSnapshot,
): string | undefined {
  const taskId = latestTaskOf(project);
  if (!taskId || acceptedWork(ops, taskId)) return undefined;
  const isOpen = isGivenAnew(ops, taskId, agentId) || !latestDispatchFor(ops, taskId, agentId);
  return isOpen ? taskId : undefined;
}
