import { useEffect, useMemo } from "react";
import { boardClient, useBoard } from "../../board/useBoard.js";
import { useMidFlightDrift } from "../../drift/useMidFlightDrift.js";
import { runsForBoard } from "../../runs/runList.js";
import { useAgentRuns } from "../../runs/useAgentRuns.js";
import { useWithoutOutput } from "../../runs/useQuietRuns.js";
import { useSeededDecisions } from "../decisions/useSeededDecisions.js";
import { sourceIdentity } from "../laneEvidence.js";
import { useTaskPageStore } from "../page/taskPageStore.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { takeInBoard } from "./takeInBoard.js";

/**
 * Keeps an open project in step with the board. It shows nothing, so that the list of runs, which is
 * read every two seconds, draws nothing of the page anew.
 */
export function ReturnSync({ project }: { project: ProjectRecord }): null {
  const page = useTaskPageStore();
  const { id: projectId, crewStatus } = project;
  const source = sourceIdentity(project);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const { runRecords } = useAgentRuns(boardFolderPath);
  const liveRuns = useMemo(
    () => runsForBoard(runRecords, boardFolderPath),
    [runRecords, boardFolderPath],
  );
  const runs = useWithoutOutput(liveRuns);
  useMidFlightDrift(project, liveRuns);
  useSeededDecisions(project);

  useEffect(() => boardClient.followClosely(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what a launch or a paste wrote into the rows is held against the board too
  useEffect(() => {
    if (ops && boardFolderPath) takeInBoard(projectId, { boardFolderPath, ops, runs }, page);
    else page.setState({ boardRead: null });
  }, [projectId, source, crewStatus, boardFolderPath, ops, runs, page]);
  return null;
}
