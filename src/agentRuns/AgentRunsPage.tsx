import { useCallback, useMemo } from "react";
import { laneOf } from "../../common/board/standing.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { type BoardState, isBoardRead, presentRecord } from "../board/boardState.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { useBoard } from "../board/useBoard.js";
import { nonHumanAgents } from "../dispatch/agentModes.js";
import { resumableRuns } from "../laneControls/acts/resumeRun.js";
import { LaneOperatorControls } from "../laneControls/LaneOperatorControls.js";
import { overrideAcceptedTaskIds } from "../lanes/ledger/overrides.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import type { StageOfRun } from "../runs/runRecords.js";
import { useLaunchRequests } from "../runs/useLaunchRequests.js";
import { useLeftovers } from "../runs/useLeftovers.js";
import { runStore, useRuns } from "../runs/useRuns.js";
import { AgentWorkspace } from "./AgentWorkspace.js";
import { BuilderBand } from "./BuilderBand.js";
import { IndependentBatchForm } from "./IndependentBatchForm.js";
import { LaunchForm } from "./LaunchForm.js";
import { LeftoverProcessNotice } from "./LeftoverProcessNotice.js";
import { PlanStatusPanel } from "./PlanStatusPanel.js";
import { RecordedUsagePanel } from "./RecordedUsagePanel.js";

/** Lets the operator give tasks to agents, watch them work and stop them. */
export function AgentRunsPage() {
  const board = useBoard();
  const { folderPath, opsSnapshot, refresh: refreshBoard } = board;
  const runs = useRuns((known) => known);
  const bridge = getTavrinBridge();
  const failure = boardReadFailure(board);
  const areAgentsKnown =
    isBoardRead(board) && opsSnapshot !== null && !opsSnapshot.agentListProblem;
  const leftovers = useLeftovers(bridge, folderPath);
  const requests = useLaunchRequests();
  const builders = useMemo(() => nonHumanAgents(opsSnapshot?.agents ?? []), [opsSnapshot]);

  const refreshAll = useCallback(() => {
    runStore.refresh();
    return refreshBoard();
  }, [refreshBoard]);
  const stop = useCallback(
    async (runId: string) => {
      try {
        return (await bridge?.stopAgentRun(runId)) ?? false;
      } finally {
        runStore.refresh();
      }
    },
    [bridge],
  );
  const overridden = useMemo(() => overrideAcceptedTaskIds(opsSnapshot), [opsSnapshot]);

  const { packetsById } = board;
  const { boardRuns } = runs;
  const stageOf = useMemo<StageOfRun>(() => {
    const find: StageOfRun = ({ runId, taskId, agent }) => {
      const packet = packetsById.get(taskId);
      if (!packet) return undefined;
      // What an earlier run returned was answered before the next one began.
      const newest = boardRuns.find((run) => run.taskId === taskId && run.agent === agent);
      if (newest && newest.runId !== runId) return "notChosen";
      const task = { ops: opsSnapshot, taskId, state: packet.state, runs: boardRuns };
      const standing = standingOnBoard(task);
      // The lane of an agent whose task went to another one is over.
      const without = standing.lanes.length > 0 ? "notChosen" : standing.stage;
      return laneOf(standing, agent)?.stage ?? without;
    };
    // The page asks about all runs each time it is rendered, also for each letter of a search.
    const known = new Map<RunRecord, ReturnType<StageOfRun>>();
    return (run) => {
      if (!known.has(run)) known.set(run, find(run));
      return known.get(run);
    };
  }, [opsSnapshot, packetsById, boardRuns]);

  const taskControls = ({ id: taskId, filePath, state }: PacketRecord) => {
    const task = { ops: opsSnapshot, taskId, runs: runs.observed ? boardRuns : null };
    const standing = standingOnBoard({ ...task, state });
    return (
      <LaneOperatorControls
        key={taskId}
        ops={presentRecord(board)}
        boardFolderPath={folderPath}
        taskId={taskId}
        packetPath={filePath}
        verifyDisabled={boardRuns.some((run) => run.taskId === taskId && isLiveStatus(run.status))}
        standing={standing}
        // A run that brought nothing back can be repeated in its own panel.
        resumeRuns={resumableRuns({ ...task, standing }).filter(
          ({ last }) => !last || last.returnLane,
        )}
        onRefresh={refreshAll}
      />
    );
  };

  return (
    <AgentWorkspace
      folderPath={folderPath}
      packets={board.packets}
      packetsById={board.packetsById}
      runs={runs.records}
      observed={runs.observed}
      lastSnapshotAt={runs.lastSnapshotAt}
      error={runs.error}
      available={bridge !== undefined}
      boardError={failure.error}
      boardErrorSource={failure.source}
      onRefresh={refreshAll}
      overrideAcceptedTaskIds={overridden}
      stageOf={stageOf}
      onStop={bridge && stop}
      taskControls={taskControls}
      leftovers={<LeftoverProcessNotice {...leftovers} />}
      launchRequest={requests.count}
      launchControls={
        <LaunchForm
          key={`${requests.count} ${folderPath}`}
          board={board}
          onRefresh={refreshAll}
          initialAgentId={requests.assignAgent}
          declareAgent={requests.declareAgent}
          onDeclared={requests.clearDeclare}
        />
      }
      bandControls={
        <>
          <BuilderBand agents={builders} available={areAgentsKnown} onAssign={requests.assign} />
          <IndependentBatchForm key={folderPath} board={board} onRefresh={refreshAll} />
          <PlanStatusPanel folder={folderPath} />
          <RecordedUsagePanel folder={folderPath} />
        </>
      }
    />
  );
}

interface BoardReadFailure {
  error: string | null;
  source: "tasks" | "status" | "chain";
}

/** The most important problem with reading the board. */
function boardReadFailure({
  error,
  opsError,
  opsSnapshot,
}: Pick<BoardState, "error" | "opsError" | "opsSnapshot">): BoardReadFailure {
  if (error !== null) return { error, source: "tasks" };
  if (opsError !== null) return { error: opsError, source: "status" };
  const chain = opsSnapshot?.eventChain;
  return chain?.status === "unreadable"
    ? { error: chain.reason, source: "chain" }
    : { error: null, source: "status" };
}
