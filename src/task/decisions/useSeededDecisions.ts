import { useEffect } from "react";
import { boardClient, useBoard } from "../../board/useBoard.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { tasksOfProject } from "../project/tasksOfProject.js";

/**
 * Takes what the board's tasks ask for over as decisions, once when a project is opened. One that was
 * made for a task takes its own tasks' alone: agents would get the criteria of other work.
 */
export function useSeededDecisions({ id: projectId }: ProjectRecord): void {
  const board = useBoard(({ folderPath, lastScannedAt }) => lastScannedAt && folderPath);
  useEffect(() => {
    const { get, seedDecisions } = projectsStore.getState();
    const project = get(projectId);
    if (!board || !project || project.isDogfood) return;
    const { packets } = boardClient.getState();
    const own = new Set(tasksOfProject(project));
    const asked = project.taskId ? packets.filter(({ id }) => own.has(id)) : packets;
    seedDecisions(
      projectId,
      asked.map(({ rawMarkdown }) => rawMarkdown),
    );
  }, [projectId, board]);
}
