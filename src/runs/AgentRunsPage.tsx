/*
 * Joins the board's state, the list of agent runs and the operator's launch requests, and hands
 * them to AgentWorkspace, which lays them out. Data flows down as props, and actions come back
 * through refreshAll and stop, which make the page read again what they may have changed. The
 * exported boardReadFailure reduces the board's possible errors to the one that is shown.
 */
import { useCallback, useMemo } from "react";
import { RETURN_ON_TABLE_STATES } from "../../common/board/packet/states.js";
import { type BoardState, presentRecord } from "../board/boardState.js";
import { overrideAcceptedTaskIds } from "../board/ledger/overrides.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { useBoard } from "../board/useBoard.js";
import { LaneOperatorControls } from "../lanes/LaneOperatorControls.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { AgentWorkspace } from "./AgentWorkspace.js";
import { BuilderBand } from "./BuilderBand.js";
import { IndependentBatchForm } from "./IndependentBatchForm.js";
import { LaunchForm } from "./LaunchForm.js";
import { LeftoverProcessNotice } from "./LeftoverProcessNotice.js";
import { PlanStatusPanel } from "./PlanStatusPanel.js";
import { RecordedUsagePanel } from "./RecordedUsagePanel.js";
import { hasLiveRun } from "./runList.js";
import { nonHumanAgents } from "./supervisedStart.js";
import { useAgentRuns } from "./useAgentRuns.js";
import { useLaunchRequests } from "./useLaunchRequests.js";
import { useLeftovers } from "./useLeftovers.js";

/** Where the operator gives agents work, watches them, and stops them. */
export function AgentRunsPage() {
  const board = useBoard();
  const { folderPath, opsSnapshot, refresh: refreshBoard } = board;
  const { runRecords, runListObserved, lastSnapshotAt, error, refresh } = useAgentRuns(folderPath);
  const bridge = getTavrinBridge();
  const failure = boardReadFailure(board);
  // Narrower than failure: an unreadable event chain is reported as a failure, but leaves the
  // builder band available.
  const isBoardRead = board.error === null && board.opsError === null;
  const leftovers = useLeftovers(bridge, folderPath);
  const requests = useLaunchRequests();
  // Until there is a snapshot the list of builders is empty, and the band is marked as unavailable
  // below.
  const builders = useMemo(() => nonHumanAgents(opsSnapshot?.agents ?? []), [opsSnapshot]);

  // Runs and board are read separately, and an action on a task can change both.
  const refreshAll = useCallback(() => {
    refresh();
    void refreshBoard();
  }, [refresh, refreshBoard]);
  const stop = useCallback(
    async (runId: string) => {
      // The await must stay inside the try, or the list would be read again before the stop had
      // finished. A failed stop still refreshes the list and then reaches the caller as a
      // rejection. Without a bridge the answer is false.
      try {
        return (await bridge?.stopAgentRun(runId)) ?? false;
      } finally {
        refresh();
      }
    },
    [bridge, refresh],
  );
  const overridden = useMemo(() => overrideAcceptedTaskIds(opsSnapshot), [opsSnapshot]);

  // The key gives each task its own controls, so that input begun for one task can't carry over to
  // another. Verifying is disabled while that same task has a live run.
  const taskControls = (packet: PacketRecord) => (
    <LaneOperatorControls
      key={packet.id}
      ops={presentRecord(board)}
      boardFolderPath={folderPath}
      taskId={packet.id}
      packetPath={packet.filePath}
      verifyDisabled={hasLiveRun(runRecords, folderPath, packet.id)}
      reviewable={RETURN_ON_TABLE_STATES.has(packet.state)}
      onRefresh={refreshAll}
    />
  );

  // LaunchForm's key joins the request count and the folder, so a change in either creates the
  // form again with the requested agent as its initial one. The batch form is keyed by the folder
  // alone and keeps its input when just the count changes. Without a bridge onStop is undefined.
  return (
    <AgentWorkspace
      folderPath={folderPath}
      packets={board.packets}
      packetsById={board.packetsById}
      runs={runRecords}
      observed={runListObserved}
      lastSnapshotAt={lastSnapshotAt}
      error={error}
      available={bridge !== undefined}
      boardError={failure.error}
      boardErrorSource={failure.source}
      onRefresh={refreshAll}
      overrideAcceptedTaskIds={overridden}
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
          <BuilderBand
            agents={builders}
            available={opsSnapshot !== null && isBoardRead}
            onAssign={requests.assign}
          />
          <IndependentBatchForm key={folderPath} board={board} onRefresh={refreshAll} />
          <PlanStatusPanel folder={folderPath} />
          <RecordedUsagePanel folder={folderPath} />
        </>
      }
    />
  );
}

/**
 * When error is null there is no failure, and source carries no meaning.
 */
interface BoardReadFailure {
  error: string | null;
  source: "tasks" | "status" | "chain";
}

/** The board's most telling problem. */
export function boardReadFailure({
  error,
  opsError,
  opsSnapshot,
}: Pick<BoardState, "error" | "opsError" | "opsSnapshot">): BoardReadFailure {
  // The order sets the priority. If both the tasks and the status failed, the tasks' error is
  // returned and the other stays hidden until the first is solved.
  if (error !== null) return { error, source: "tasks" };
  if (opsError !== null) return { error: opsError, source: "status" };
  // Here the snapshot itself was read, but it reports that the event chain couldn't be, and brings
  // its own reason.
  const chain = opsSnapshot?.eventChain;
  return chain?.status === "unreadable"
    ? { error: chain.reason, source: "chain" }
    : { error: null, source: "status" };
}
