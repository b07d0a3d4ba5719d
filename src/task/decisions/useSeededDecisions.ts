import { useEffect } from "react";
import { taskProposer } from "../../board/taskOwner.js";
import { boardClient, useBoard } from "../../board/useBoard.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { tasksOfProject } from "../../project/tasksOfProject.js";
import { withSeededDecisions } from "./seededDecisions.js";

/**
 * Adds the requirements of the board's tasks to a project's decisions, once when it is opened. If
 * the project was made for certain tasks, only those are used; otherwise its agents would receive
 * requirements of other work. What an agent proposed isn't the operator's decision.
 */
export function useSeededDecisions({ id: projectId }: ProjectRecord): void {
  const board = useBoard(({ folderPath, opsSnapshot }) => opsSnapshot && folderPath);
  useEffect(() => {
    const { get, change } = projectsStore.getState();
    const project = get(projectId);
    if (!board || !project || project.isDogfood) return;
    const { packets, opsSnapshot } = boardClient.getState();
    const own = new Set(tasksOfProject(project));
    const asked = project.taskId ? packets.filter(({ id }) => own.has(id)) : packets;
    const proposed = asked.filter((packet) => taskProposer(packet, opsSnapshot?.agents));
    const textsOf = (some: typeof asked) => some.map(({ rawMarkdown }) => rawMarkdown);
    change(projectId, (asItIs) => withSeededDecisions(asItIs, textsOf(asked), textsOf(proposed)));
  }, [projectId, board]);
}
