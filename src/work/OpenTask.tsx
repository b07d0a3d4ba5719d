/*
 * Fills the drawer of one task with its story, its guidance, the review of a return or the report
 * on accepted work, and the operator's actions. useShownWork decides whose work is on screen. The
 * agent id, the diff, the merge obstacle and the guidance follow from that, so choosing another
 * return changes them together. The functions after the component turn the row, the packet and the
 * snapshot into what TaskDrawer and its controls take. Snapshot and packet can each be missing,
 * and the parts that depend on them are then left out or get empty values.
 */
import { lanesWithNext } from "../../common/board/nextActs.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { recordVerdictOf } from "../../common/board/recordVerdict.js";
import {
  isAcceptedStage,
  type LaneStanding,
  lacksCommit,
  type TaskStanding,
} from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { assigneeToAgent } from "../agents/assignee.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { newestAgentReturn } from "../board/agentReturn.js";
import { presentRecord } from "../board/boardState.js";
import { chainHeadPositionOf, laneControlVerified } from "../board/chainHead.js";
import type { PacketRecord, SignalRecord } from "../board/packetRecord.js";
import { taskOwner, taskProposer } from "../board/taskOwner.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Choice } from "../components/ui/Choice.js";
import { signalChangedFiles } from "../drift/changedFiles.js";
import type { AutoRefereeGate } from "../drift/referee/autoRefereeConsent.js";
import { scopeVerdictOfSignal } from "../drift/scopeVerdict.js";
import { useLaneActsOfTask } from "../laneControls/acts/laneActs.js";
import { isMergeConflict } from "../laneControls/acts/mergeLane.js";
import { resumableRuns } from "../laneControls/acts/resumeRun.js";
import { LaneOperatorControls } from "../laneControls/LaneOperatorControls.js";
import { LockInDrawer } from "../laneControls/LockInDrawer.js";
import { LostReturns } from "../laneControls/LostReturns.js";
import { ObstacleNote } from "../laneControls/ObstacleNote.js";
import { nextStepOf } from "../laneControls/useNextStep.js";
import { useAreChecksRunning } from "../laneControls/useRunningCheck.js";
import { isLaneRecordFor } from "../lanes/laneRecords.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { overrideAcceptedTaskIds, overrideCauseOf } from "../lanes/ledger/overrides.js";
import { isInConflict, mergeObstacles } from "../lanes/mergeObstacle.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { useLaneDiff } from "../lanes/useLaneDiff.js";
import {
  latestVerifyOnPin,
  resolveLaneVerifyState,
  trustedDispatchPin,
} from "../lanes/verifyState.js";
import { useGoTo } from "../lib/goTo.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { useProjects } from "../project/projectsStore.js";
import { runsByTask } from "../runs/runRecords.js";
import { isAtWork } from "../runs/runStates.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { openWorkingNotes } from "../task/thread/openWorkingNotes.js";
import { useAutoRefereeGate } from "./ConflictChecks.js";
import { AcceptedReport } from "./review/AgentsReport.js";
import { LateReturns } from "./review/LateReturns.js";
import { MergedChanges } from "./review/MergedChanges.js";
import { ReturnReview } from "./review/ReturnReview.js";
import { TaskDrawer } from "./TaskDrawer.js";
import { type StorySentence, taskStorySentences } from "./taskStory.js";
import { type TimelineOptions, taskTimeline } from "./taskTimeline.js";
import { type TaskWatch, taskWatchSummary } from "./taskWatch.js";
import { useShownWork } from "./useShownWork.js";
import { useTaskSteps } from "./useTaskSteps.js";
import { standingFactsOf, whereItStands } from "./whereItStands.js";

interface Props {
  row: LedgerRow;
  /**
   * Milliseconds from Date.now() when the task was selected. It can change while the drawer stays
   * mounted, as the list can move on to another task without a new key.
   */
  openedAt: number;
  onClose: () => void;
  /**
   * A function, so that the element is looked up when it's asked for and not during rendering,
   * when the list may not be in the page yet.
   */
  placeInList: () => HTMLElement | null;
  onOpenBoard: () => void;
  /** Opens another task. */
  onOpenTask: (taskId: string) => void;
}

/** The drawer of the selected task, with all its actions. */
export function OpenTask({ row, openedAt, onOpenTask, ...rest }: Props) {
  const { taskId, packetPath, standing } = row;
  const { state, stage, lanes } = standing;
  const ops = useBoard((board) => board.opsSnapshot);
  // Goes only to the lock and the operator controls. The other parts of the drawer are given
  // `ops`.
  const present = useBoard(presentRecord);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const packet = useBoard((board) => board.packetsById.get(taskId));
  const project = useProjects(({ byId }) =>
    projectOfTask(Object.values(byId), { boardFolderPath, ops }, taskId),
  );
  const refresh = useBoard((board) => board.refresh);
  const returned = packet ? newestReturnOf(packet, ops, lanes) : null;
  const autoGate = useAutoRefereeGate();
  const runs = useBoardRuns();
  const goTo = useGoTo();
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);

  const steps = useTaskSteps(boardFolderPath, taskId);

  const { accepted, returns, onScreen, guided, choose } = useShownWork(taskId, standing);
  // A return on screen comes before accepted work. If there is neither, this is null, and the
  // copy, the remedy and the verify state are not looked up for any agent.
  const agentId = onScreen?.agent ?? accepted?.agent ?? null;
  // Without a lane, only the packet tells of the return.
  const isOnlyInPacket = stage === "returned" || (state === "BLOCKED" && returned !== null);
  // True for a return on screen, or for a task without lanes whose packet alone shows one. If
  // there are lanes but none of their returns is on screen, the review stays out.
  const isReviewed = onScreen !== undefined || (lanes.length === 0 && isOnlyInPacket);
  // A return on screen comes first even if other work of the task was accepted before. The report
  // appears only when no return is left to show.
  const isAccepted = !onScreen && (accepted !== undefined || isAcceptedStage(stage));
  // Selects the layout of the operator controls. A reviewed task at stage "ended" gets the plain
  // stack, unless it also counts as accepted.
  const isVerdictFirst = (isReviewed && stage !== "ended") || isAccepted;
  const hasCopy = agentId !== null && trustedDispatchPin(ops, taskId, agentId).ok;
  const lane = { ops, boardFolderPath, taskId, agentId };
  // Accepted work stays a candidate for merging as long as lacksCommit holds for it. In the other
  // cases this is undefined and no diff is requested.
  const unmerged = onScreen ?? (accepted && lacksCommit(accepted) ? accepted : undefined);
  // React needs the same hooks on every render, so this call can't be skipped when there is
  // nothing to merge. A null agent stands for that case.
  const diff = useLaneDiff(unmerged ? lane : { ...lane, agentId: null });
  const { obstacle } = nextStepOf(ops, taskId, unmerged, diff);

  // Waits for the diff's value, so no remedy shows before the diff has been read. For a return on
  // screen it belongs to the review, either in the banner or inside ReturnReview. Without one it
  // stands among the actions.
  const remedy = agentId !== null && obstacle && diff.value && (
    <ObstacleNote {...{ ops, taskId, agentId, obstacle }} diff={diff.value} />
  );
  // Serves as the banner's title and also as the switch. If the obstacle has such a text, the
  // remedy goes above the report, and ReturnReview gets none, so that it isn't shown twice.
  const first = obstacle && mergeObstacles[obstacle].first;

  const areRunning = useAreChecksRunning(lane);

  // With several agents, the guidance should speak of the chosen one, so the row is first narrowed
  // to that lane. If that agent is still working, the row of the whole task is used. For a return
  // on screen, running checks take the place of the recorded verify state, and a conflict is read
  // from its diff. Without one, the conflict comes from the task's merge acts.
  const guidance = whereItStands(
    standingFactsOf(guided && guided.stage !== "working" ? rowOfLane(row, guided, ops) : row, {
      verify:
        onScreen && areRunning
          ? { kind: "running" }
          : ops && agentId
            ? resolveLaneVerifyState(ops, taskId, agentId)
            : undefined,
      isOnlyMerged: ops?.acceptedTasks.some((task) => task.taskId === taskId && task.byMerge),
      isLanded: ops?.promotions.some((merge) => isLaneRecordFor(merge, taskId, agentId ?? "")),
      obstacle,
      overrideCause: overrideCauseOf(ops, taskId),
      isAcceptOutdated: onScreen?.isAcceptOutdated,
      heldBecause: row.lane.held
        ? ops?.heldLanes.find((held) => held.taskId === taskId)?.reason
        : undefined,
      hasConflict: onScreen
        ? diff.value !== null && isInConflict(diff.value)
        : acts.some((act) => act.name === "merge" && isMergeConflict(act.phase)),
    }),
  );
  const agents = ops?.agents ?? [];
  // Undefined without a packet. startersOf falls back on it when no lane can be named.
  const owner = packet && taskOwner(packet, agents);
  // `rest` hands onClose, placeInList and onOpenBoard on unchanged. The review needs the packet,
  // and the report needs both the packet and the snapshot, so either can be absent although its
  // flag is true.
  return (
    <TaskDrawer
      {...rest}
      onOpenNotes={packet && (() => goTo(openWorkingNotes(packet)))}
      taskId={taskId}
      title={row.title ?? taskId}
      story={storyOf(row, ops, {
        steps,
        createdAt: packet?.created,
        proposer: packet && taskProposer(packet, agents),
        runs: runsByTask(runs ?? []).get(taskId) ?? [],
      })}
      guidance={guidance}
      agent={guided?.agent}
      report={
        isAccepted &&
        packet &&
        ops && (
          <>
            {(accepted?.stage ?? stage) === "merged" && <MergedChanges steps={steps} />}
            <AcceptedReport lane={lane} packet={packet} project={project} />
            <LateReturns {...{ ops, taskId, standing }} onReview={choose} />
          </>
        )
      }
      watch={packet ? watchOf(returned, project, autoGate, hasCopy) : null}
      review={
        isReviewed &&
        packet && (
          <>
            {/* Below a long report, nobody would see it. */}
            {first && remedy && (
              <Banner tone="pending" title={first}>
                {remedy}
              </Banner>
            )}
            {onScreen && returns.length > 1 && (
              <Block heading="Whose return">
                <Choice
                  label="Whose return"
                  value={onScreen.agent}
                  options={returns.map(({ agent }) => ({
                    value: agent,
                    name: nameOnBoard(agent, ops?.agents),
                  }))}
                  onChange={choose}
                />
              </Block>
            )}
            <ReturnReview
              lane={lane}
              packet={packet}
              project={project}
              diff={diff}
              remedy={!first && remedy}
              onOpenTask={onOpenTask}
            />
          </>
        )
      }
      actions={
        <div className="stack">
          <LostReturns returns={row.lostReturns} />
          {!onScreen && remedy}
          <LockInDrawer ops={present} boardFolderPath={boardFolderPath} onRefresh={refresh} />
          <LaneOperatorControls
            layout={isVerdictFirst ? "review" : "stack"}
            ops={present}
            boardFolderPath={boardFolderPath}
            taskId={taskId}
            packetPath={packetPath}
            standing={standing}
            reviewedAgent={agentId}
            verifyDisabled={isAtWork(row.run)}
            startAgents={startersOf(standing, owner).map((id) => assigneeToAgent(id, agents))}
            resumeRuns={resumableRuns({ ops, taskId, standing, runs })}
            onRefresh={refresh}
            onReviewed={(verdict) => {
              // Converts milliseconds to seconds: opened at 5000 and judged at 12500 gives 7.5.
              const secondsOpen = (Date.now() - openedAt) / 1000;
              // Tests only that there is a verify result for this agent, not what it says. Without
              // an agent it is false.
              const checksRan =
                agentId !== null && latestVerifyOnPin(ops, taskId, agentId) !== undefined;
              recordUsageEvent(analyticsEvents.returnReviewed({ verdict, secondsOpen, checksRan }));
            }}
          />
        </div>
      }
    />
  );
}

/** The row as it would be if only this agent had the task. */
function rowOfLane(row: LedgerRow, lane: LaneStanding, ops: OpsSnapshot | null): LedgerRow {
  const { stage, acts, agent } = lane;
  const ownerName = nameOnBoard(agent, ops?.agents);
  // Stage, acts and lanes become those of this agent, while the State remains the task's. If A has
  // returned and B is working, the row for A has A's stage and a single lane. The spread makes a
  // new object, so the row that the list shows is untouched.
  const standing = { ...row.standing, stage, acts, lanes: [lane] };
  // Another agent's late return changes the task's State, and not how this work was accepted.
  const acceptedWithOverride =
    isAcceptedStage(stage) && overrideAcceptedTaskIds(ops).has(row.taskId);
  // Lost returns are compared with the agent's name on the board, so the id in `agent` can't be
  // used here.
  const lostReturns = row.lostReturns.filter(({ unfilledBy }) => unfilledBy === ownerName);
  return { ...row, standing, acceptedWithOverride, ownerName, lostReturns };
}

/** The agents with which the task can be started. One is enough for a parked task. */
function startersOf(
  standing: TaskStanding,
  owner: string | null | undefined,
): readonly (string | null | undefined)[] {
  // Lanes whose next act is a start take precedence. If two of three lanes wait for one, both
  // agents are returned and the fallback below isn't reached.
  const waiting = lanesWithNext(standing, "start").map(({ agent }) => agent);
  const { state, lanes, acts } = standing;
  const isOpen = state === "DEFERRED" || lanes.length === 0;
  // `waiting` is returned even when it's empty, and then there is no agent to start. The fallback
  // needs a task that is parked or has no lanes, and that allows a start at all.
  if (waiting.length > 0 || !isOpen || !acts.includes("start")) return waiting;
  const startable = lanes.filter((lane) => lane.acts.includes("start"));
  // A start answers what the agent returned, so that nobody could accept it any more.
  const lane = startable.find(({ returned }) => returned === undefined) ?? startable[0];
  // Say A and B can both start and only A has returned: this gives B. If both have returned, it
  // gives A, the first. Without a startable lane it gives the owner, which may be undefined.
  return [lane?.agent ?? owner];
}

function storyOf(
  row: LedgerRow,
  ops: OpsSnapshot | null,
  known: Pick<TimelineOptions, "steps" | "runs" | "createdAt" | "proposer">,
): StorySentence[] {
  const { title, taskId, acceptedWithOverride } = row;
  // A condition that fails spreads nothing, so its key is left out. The title counts as the
  // request only if it differs from the task id. The `verify` part needs both a verified lane
  // control and a valid verdict on the record, so the story makes no such statement when either is
  // lacking.
  const timeline = taskTimeline(row, {
    ...known,
    acceptedWithOverride,
    overrideCause: overrideCauseOf(ops, taskId),
    times: ops?.taskTimes[taskId],
    agents: ops?.agents,
    ...(title && title !== taskId && { request: title }),
    ...(ops &&
      laneControlVerified(ops) &&
      recordVerdictOf(ops).kind === "valid" && {
        verify: { verified: true, checked: chainHeadPositionOf(ops) },
      }),
  });
  return taskStorySentences(timeline);
}

/** The newest return from any agent that has the task. */
function newestReturnOf(
  packet: PacketRecord,
  ops: OpsSnapshot | null,
  lanes: readonly LaneStanding[],
): SignalRecord | null {
  // Returns by agents that no longer have a lane in the task are passed over. Without any lanes
  // nothing matches, and only the packet can supply a return.
  const onRecord = ops?.latestLaneReturns.find(
    ({ taskId, agent }) => taskId === packet.id && lanes.some((lane) => lane.agent === agent),
  );
  // The record's return is only a candidate here; newestAgentReturn gets it together with the
  // packet and settles on one.
  return newestAgentReturn(packet, onRecord)?.signal ?? null;
}

function watchOf(
  signal: SignalRecord | null,
  project: ProjectRecord | undefined,
  autoGate: AutoRefereeGate,
  hasCopy: boolean,
): TaskWatch {
  // Either source is enough for a copy: the agent's dispatch pin, or a workspace named in the
  // return. A workspace of only spaces doesn't count, because it's trimmed first. Without a
  // project or its canon, the number of decisions is 0.
  return taskWatchSummary({
    hasSignal: signal !== null,
    scope: scopeVerdictOfSignal(signal),
    hasCopy: hasCopy || Boolean(signal?.extras.workspace?.trim()),
    namedFiles: signalChangedFiles(signal).length,
    autoGate,
    decisions: project?.canon?.decisions.length ?? 0,
  });
}
