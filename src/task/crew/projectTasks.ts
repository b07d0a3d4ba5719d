import type { OpsSnapshot, RecentDispatch } from "../../../common/board/opsSnapshot.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import { latestDispatchFor, taskDispatches } from "../../lanes/laneRecords.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";
import { mentionsProject } from "../project/projectMatch.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { isOfBoard, latestTaskOf, tasksOfProject } from "../project/tasksOfProject.js";

/** Every hand-off of a project's launch begins its note like this. */
export function projectNote(projectId: string, words: string): string {
  return `Project ${projectId}: ${words}`;
}

function projectOfNote(note: string | undefined): string | undefined {
  return /\bProject ([^\s:]+):/.exec(note ?? "")?.[1];
}

/**
 * The tasks of the board that belong to a project. One that was made for a task knows its own. For
 * others a likeness in words counts too, but never on a task that another project handed out.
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

/** The project to which a task belongs: also one whose agents have been given another task since. */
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

/** The task that can still be sent to an agent of the project who never got one. */
export function taskToSend(
  project: ProjectRecord,
  agentId: string,
  ops: OpsSnapshot,
): string | undefined {
  const taskId = latestTaskOf(project);
  const isOpen = taskId && !acceptedWork(ops, taskId) && !latestDispatchFor(ops, taskId, agentId);
  return isOpen ? taskId : undefined;
}
