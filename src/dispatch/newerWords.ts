import type { ContinuityCanon } from "../../common/board/canon.js";
import { laneControlId } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { boardClient, useBoard } from "../board/useBoard.js";
import { latestDispatchFor, normalizePathKey } from "../lanes/laneRecords.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { type ProjectsStore, projectsStore, useProjects } from "../project/projectsStore.js";
import { notesOfBoard } from "./boardNotes.js";
import { isOfTask } from "./canonPrompt.js";
import { ownDecisions } from "./dispatchCanon.js";
import { addedMessages } from "./launchWords.js";

interface SentTask {
  boardFolderPath: string;
  taskId: string;
  /** The task's file, which may have been renamed. */
  packetPath: string;
  agent: { agentId: string };
}

/**
 * Whether an agent's instructions lack something: a steer, a reminder, a message, a change of the
 * recorded decisions, or the present place of the task's file. Then the task is sent again before
 * the agent runs.
 */
export async function lacksNewerWords(
  bridge: Pick<TavrinBridge, "readOpsSnapshot">,
  task: SentTask,
): Promise<boolean> {
  await notesOfBoard(task.boardFolderPath);
  // The page may not have read the operator's last steer yet.
  const ops = await bridge
    .readOpsSnapshot(task.boardFolderPath)
    .catch(() => boardClient.getState().opsSnapshot);
  return lacks(task, ops, projectsStore.getState());
}

export function useLacksNewerWords(task: SentTask | null): boolean {
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  return useProjects((projects) => task !== null && lacks(task, ops, projects));
}

function lacks(
  { boardFolderPath, taskId, packetPath, agent: { agentId } }: SentTask,
  ops: OpsSnapshot | null,
  projects: ProjectsStore,
): boolean {
  const sent = ops && latestDispatchFor(ops, taskId, agentId);
  if (!sent) return false;
  const laneId = laneControlId(taskId, agentId);
  const orders = [...ops.pendingSteering, ...ops.pendingRegrounds];
  if (orders.some(({ deliveryLaneId }) => deliveryLaneId === laneId)) return true;
  if (sent.namesFormerPlace) return true;
  if (normalizePathKey(sent.packetPath) !== normalizePathKey(packetPath)) return true;
  const project = projectOfTask(projects.list(), { boardFolderPath, ops }, taskId);
  const times = [
    project?.source?.attachedAt,
    project?.curatedAt,
    ...decisionTimes(project?.canon),
    ...(project ? addedMessages(project).map(({ at }) => at) : []),
  ];
  const { at: sentAt, wordsAt = sentAt } = sent;
  // The clock was set back since, so nobody can tell which words are newer.
  const isAhead = Date.parse(wordsAt) > Date.now();
  return times.some((at) => at !== undefined && (isAhead || at > wordsAt));
}

/** Without decisions that were only copied from the tasks, which the agent has read there. */
function decisionTimes(canon: ContinuityCanon | undefined): (string | undefined)[] {
  if (!canon) return [];
  const { decisions, updatedAt, currentState, openThreads } = canon;
  const copied = decisions.filter(isOfTask);
  // What agents returned is noted there too.
  const others = [
    ...copied.map(({ decidedAt }) => decidedAt),
    ...currentState.map(({ at }) => at),
    ...openThreads.flatMap(({ openedAt, resolvedAt }) => [openedAt, resolvedAt]),
  ];
  return [
    ...ownDecisions(canon).map(({ decidedAt }) => decidedAt),
    ...decisions.map(({ rewordedAt }) => rewordedAt),
    others.includes(updatedAt) ? undefined : updatedAt,
  ];
}
