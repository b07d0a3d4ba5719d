import { useRef, useState } from "react";
import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { RETURN_ON_TABLE_STATES, type StateRead } from "../../common/board/packet/states.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { assigneeToAgent } from "../agents/assignee.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { newestAgentReturn } from "../board/agentReturn.js";
import { presentRecord } from "../board/boardState.js";
import { chainHeadPositionOf, laneControlVerified } from "../board/chainHead.js";
import type { PacketRecord, SignalRecord } from "../board/packetRecord.js";
import { useBoard } from "../board/useBoard.js";
import { Block } from "../components/ui/Block.js";
import { Choice } from "../components/ui/Choice.js";
import { signalChangedFiles } from "../drift/changedFiles.js";
import type { AutoRefereeGate } from "../drift/referee/autoRefereeConsent.js";
import { scopeVerdictOfSignal } from "../drift/scopeVerdict.js";
import { useLaneActsOfTask } from "../laneControls/acts/laneActs.js";
import { isMergeConflict } from "../laneControls/acts/promotion.js";
import { resumeRunChoice } from "../laneControls/acts/resumeRun.js";
import { hasWorkToMerge, LandLanes } from "../laneControls/LandLanes.js";
import { LaneOperatorControls, showLaneChecks } from "../laneControls/LaneOperatorControls.js";
import { UncommittedReturn } from "../laneControls/UncommittedReturn.js";
import { laneTargetsForTask, reassignments } from "../lanes/laneAssignments.js";
import { isSentBack } from "../lanes/laneRecords.js";
import { resolveLaneTarget } from "../lanes/laneResolution.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { useLaneDiff } from "../lanes/useLaneDiff.js";
import {
  isVerifyAttempted,
  resolveLaneVerifyState,
  trustedDispatchPin,
} from "../lanes/verifyState.js";
import { useGoTo } from "../lib/goTo.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { isAtWork } from "../runs/runStates.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { openWorkingNotes } from "../task/openWorkingNotes.js";
import { useAutoRefereeGate } from "./ConflictChecks.js";
import { stateAfterMove } from "./movedTask.js";
import { ReturnReview } from "./review/ReturnReview.js";
import { TaskDrawer } from "./TaskDrawer.js";
import { type StorySentence, taskStorySentences } from "./taskStory.js";
import { taskTimeline } from "./taskTimeline.js";
import { type TaskWatch, taskWatchSummary } from "./taskWatch.js";
import { UnblockTask } from "./UnblockTask.js";
import { standingFactsOf, whereItStands } from "./whereItStands.js";

interface Props {
  row: LedgerRow;
  project: ProjectRecord | undefined;
  openedAt: number;
  onClose: () => void;
  placeInList: () => HTMLElement | null;
  onOpenBoard: () => void;
  /** Opens another task. */
  onOpenTask: (taskId: string) => void;
}

/** The drawer of the selected task, with all its actions. */
export function OpenTask({ row, project, openedAt, onOpenTask, ...rest }: Props) {
  const { taskId, packetPath } = row;
  const ops = useBoard((board) => board.opsSnapshot);
  const state = stateAfterMove(row.state, ops, taskId);
  const present = useBoard(presentRecord);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const packet = useBoard((board) => board.packetsById.get(taskId));
  const refresh = useBoard((board) => board.refresh);
  const returned = packet ? newestReturnOf(packet, ops) : null;
  const autoGate = useAutoRefereeGate();
  const runs = useBoardRuns();
  const goTo = useGoTo();
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  const actions = useRef<HTMLDivElement>(null);

  const reviewable = RETURN_ON_TABLE_STATES.has(state);
  const agents = returnedAgents(ops, taskId, packetPath);
  const [chosen, setChosen] = useState<{ taskId: string; agentId: string }>();
  const agentId =
    agents.find((agent) => chosen?.taskId === taskId && agent === chosen.agentId) ??
    agents[0] ??
    null;
  const hasCopy = agentId !== null && trustedDispatchPin(ops, taskId, agentId).ok;
  const canMerge = isMergeable(state);
  const lane = { ops, boardFolderPath, taskId, agentId: reviewable || canMerge ? agentId : null };
  const diff = useLaneDiff(lane);
  const isAllMerged = agents.length < 2 && diff.value?.files.length === 0;

  const resume = resumeRunChoice({ ops, taskId, state, runs });
  const guidance = whereItStands(
    standingFactsOf({ ...row, state }, laneControlVerified(ops), {
      verify:
        reviewable && ops && agentId ? resolveLaneVerifyState(ops, taskId, agentId) : undefined,
      heldBecause: row.lane.held
        ? ops?.heldLanes.find((lane) => lane.taskId === taskId)?.reason
        : undefined,
      awaitsRun: awaitedRun(ops, taskId, resume),
      merge:
        ops && canMerge && !isAllMerged && hasWorkToMerge(ops, taskId, packetPath)
          ? acts.some((act) => act.name === "promotion" && isMergeConflict(act.phase))
            ? "conflict"
            : "open"
          : undefined,
    }),
  );
  const canStart =
    guidance.action === "dispatch" || resume?.kind === "start-again" || state === "DEFERRED";
  // After a reassignment, the packet still names its first owner.
  const assignee = reassignments(ops).get(taskId)?.agent ?? packet?.owner;
  return (
    <TaskDrawer
      {...rest}
      onOpenNotes={packet && (() => goTo(openWorkingNotes(packet)))}
      taskId={taskId}
      title={row.title ?? taskId}
      story={storyOf(row, ops, packet?.created)}
      guidance={guidance}
      watch={packet ? watchOf(returned, project, autoGate, hasCopy) : null}
      review={
        reviewable &&
        packet && (
          <>
            {agents.length > 1 && agentId && (
              <Block heading="Whose return">
                <Choice
                  label="Whose return"
                  value={agentId}
                  options={agents.map((agent) => ({
                    value: agent,
                    name: nameOnBoard(agent, ops?.agents),
                  }))}
                  onChange={(agent) => setChosen({ taskId, agentId: agent })}
                />
              </Block>
            )}
            <ReturnReview
              lane={lane}
              packet={packet}
              project={project}
              diff={diff}
              onVerify={() => showLaneChecks(actions.current)}
              onOpenTask={onOpenTask}
            />
          </>
        )
      }
      actions={
        <div ref={actions} className="stack">
          {state === "BLOCKED" && <UnblockTask {...{ taskId, packetPath, returned }} />}
          {reviewable && agentId && diff.value?.uncommitted && (
            <UncommittedReturn ops={ops} taskId={taskId} agentId={agentId} />
          )}
          <LaneOperatorControls
            layout={reviewable || canMerge ? "review" : "stack"}
            ops={present}
            boardFolderPath={boardFolderPath}
            taskId={taskId}
            packetPath={packetPath}
            reviewable={reviewable}
            reviewedAgent={agentId}
            verifyDisabled={isAtWork(row.run)}
            startAgent={canStart ? assigneeToAgent(assignee, ops?.agents ?? []) : undefined}
            resumeRun={resume?.kind === "run" ? resume : undefined}
            onRefresh={refresh}
            afterVerdict={
              canMerge &&
              ops &&
              boardFolderPath && (
                <LandLanes
                  ops={ops}
                  boardFolderPath={boardFolderPath}
                  taskId={taskId}
                  packetPath={packetPath}
                  onPromoted={refresh}
                />
              )
            }
            onReviewed={(verdict) => {
              const secondsOpen = (Date.now() - openedAt) / 1000;
              const checksRan =
                agentId !== null && isVerifyAttempted(resolveLaneVerifyState(ops, taskId, agentId));
              recordUsageEvent(analyticsEvents.returnReviewed({ verdict, secondsOpen, checksRan }));
            }}
          />
        </div>
      }
    />
  );
}

/** Which run the task waits for, if its agent hasn't run since its newest instructions. */
function awaitedRun(
  ops: OpsSnapshot | null,
  taskId: string,
  resume: ReturnType<typeof resumeRunChoice>,
): "first" | "changes" | undefined {
  const { sentBack = "", dispatched = "" } = ops?.taskTimes[taskId] ?? {};
  // The new instructions are still being written.
  if (sentBack > dispatched) return "changes";
  if (!ops || resume?.kind !== "run" || resume.last) return undefined;
  return isSentBack(ops, taskId, resume.agentId) ? "changes" : "first";
}

/** The operator accepted the work, and it can be merged. */
function isMergeable(state: StateRead): boolean {
  return state === "AUDITED" || state === "AUDITED_MERGEABLE";
}

/** The agents whose work can be reviewed, the newest return first. */
function returnedAgents(ops: OpsSnapshot | null, taskId: string, packetPath: string): string[] {
  const lanes = laneTargetsForTask(ops, taskId, packetPath);
  const returned = (ops?.latestLaneReturns ?? [])
    .filter((entry) => entry.taskId === taskId)
    .map(({ agent }) => agent);
  // Only agents that have the task now can receive a verdict.
  const present = returned.filter((agent) =>
    lanes.some(({ agentId }) => agentId === safeAgentSlug(agent)),
  );
  if (returned.length > 0) return present.length > 0 ? present : returned;
  const [assigned] = lanes;
  if (assigned) return [assigned.agentId];
  const lane = resolveLaneTarget({ taskId, packetPath, ...(ops && { ops }) });
  return lane.kind === "resolved" ? [lane.target.agentId] : [];
}

function storyOf(
  row: LedgerRow,
  ops: OpsSnapshot | null,
  createdAt: string | null | undefined,
): StorySentence[] {
  const { title, taskId, acceptedWithOverride } = row;
  const timeline = taskTimeline(row, {
    acceptedWithOverride,
    createdAt,
    times: ops?.taskTimes[taskId],
    agents: ops?.agents,
    ...(title && title !== taskId && { request: title }),
    ...(laneControlVerified(ops) && {
      verify: { verified: true, checked: chainHeadPositionOf(ops) },
    }),
  });
  return taskStorySentences(timeline);
}

/** The newest return from any agent of the task. */
function newestReturnOf(packet: PacketRecord, ops: OpsSnapshot | null): SignalRecord | null {
  const onRecord = ops?.latestLaneReturns.find(({ taskId }) => taskId === packet.id);
  return newestAgentReturn(packet, onRecord)?.signal ?? null;
}

function watchOf(
  signal: SignalRecord | null,
  project: ProjectRecord | undefined,
  autoGate: AutoRefereeGate,
  hasCopy: boolean,
): TaskWatch {
  return taskWatchSummary({
    hasSignal: signal !== null,
    scope: scopeVerdictOfSignal(signal),
    hasCopy: hasCopy || Boolean(signal?.extras.workspace?.trim()),
    namedFiles: signalChangedFiles(signal).length,
    autoGate,
    decisions: project?.canon?.decisions.length ?? 0,
  });
}
