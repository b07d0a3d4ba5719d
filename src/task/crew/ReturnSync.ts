import { useEffect, useMemo } from "react";
import { boardClient, useBoard } from "../../board/useBoard.js";
import { useMidFlightDrift } from "../../drift/useMidFlightDrift.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { runsForBoard } from "../../runs/runRecords.js";
import { useRuns } from "../../runs/useRuns.js";
import { useSeededDecisions } from "../decisions/useSeededDecisions.js";
import { sourceIdentity } from "../state/laneEvidence.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { takeInBoard } from "./takeInBoard.js";

/**
 * Keeps an open project in step with the board. It is a component of its own without output,
 * because the list of runs changes every two seconds and would otherwise re-render the page.
 */
export function ReturnSync({ project }: { project: ProjectRecord }): null {
  const page = useTaskPageStore();
  const { id: projectId, crewStatus } = project;
  const source = sourceIdentity(project);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const records = useRuns((known) => known.records);
  const runs = useRuns((known) => known.boardRuns);
  useMidFlightDrift(
    project,
    useMemo(() => runsForBoard(records, boardFolderPath), [records, boardFolderPath]),
  );
  useSeededDecisions(project);

  useEffect(() => boardClient.followClosely(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: also runs when a launch or a pasted answer has changed the agents' progress
  useEffect(() => {
    if (ops && boardFolderPath) takeInBoard(projectId, { boardFolderPath, ops, runs }, page);
    else page.setState({ boardRead: null });
  }, [projectId, source, crewStatus, boardFolderPath, ops, runs, page]);
  return null;
}
