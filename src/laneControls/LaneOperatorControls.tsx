import { ChevronDown, ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { nextLane } from "../../common/board/nextActs.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { isParkedState, isPausedState } from "../../common/board/packet/states.js";
import {
  isAcceptedStage,
  type LaneStanding,
  laneOf,
  type StandingAct,
  type TaskStanding,
} from "../../common/board/standing.js";
import { byCollation } from "../../common/lib/signalText.js";
import { eventChainProblem, eventChainTexts } from "../board/eventChainProblem.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { lanesBefore } from "../lanes/laneAssignments.js";
import type { LaneHoldView } from "../lanes/laneHold.js";
import { type LaneTarget, laneLabel, normalizeTaskId } from "../lanes/laneTarget.js";
import { noLaneNote, type TaskLanes, taskLanes } from "../lanes/taskLanes.js";
import { hasNoneToRun, laneVerifyRecord } from "../lanes/verifyState.js";
import { classNames } from "../lib/classNames.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { AnswerAgent } from "./AnswerAgent.js";
import {
  type BegunAct,
  dropFinishedActs,
  isRefused,
  useActsWhileOpen,
  useLaneActsOfTask,
} from "./acts/laneActs.js";
import { useLaneRounds } from "./acts/laneRound.js";
import type { ResumableRun } from "./acts/resumeRun.js";
import type { StartAgent } from "./acts/startLane.js";
import { formerWork } from "./commandLimits.js";
import { DispatchScreenStrip } from "./DispatchScreenStrip.js";
import { LaneCommandControl } from "./LaneCommandControl.js";
import { LaneHoldControl } from "./LaneHoldControl.js";
import { LaneReviews } from "./LaneReviews.js";
import { LaneStarts, startsOf } from "./LaneStarts.js";
import { isJudgeable, isVerdict, LaneVerdict, type ReviewVerdict } from "./LaneVerdict.js";
import { MergeAccepted } from "./MergeLane.js";
import { ResumeTask } from "./ResumeTask.js";
import { StartNotes } from "./StartNotes.js";
import { useNextStep } from "./useNextStep.js";
import { verifyStateBanner } from "./verifyBanner.js";
import { WorkspaceVerifyStrip } from "./WorkspaceVerifyStrip.js";
import "./laneOperatorControls.css";

interface Props {
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  taskId: string;
  packetPath: string;
  standing: TaskStanding;
  /** True while an agent is still working in the copy. */
  verifyDisabled?: boolean | undefined;
  /** The agents with which the task can be started. */
  startAgents?: readonly StartAgent[];
  /** The agents whose next step is a run. */
  resumeRuns?: readonly ResumableRun[];
  /** Reads the board again. */
  onRefresh: () => Promise<unknown>;
  /**
   * `review` shows the verdict and hides under "More" what is rarely needed beside it. It counts when
   * the panel opens.
   */
  layout?: "stack" | "review";
  /** The agent whose return is on screen, if there are several. The verdict applies to that one. */
  reviewedAgent?: string | null;
  onReviewed?: (verdict: ReviewVerdict) => void;
}

/** All actions on the lanes of one task. Every page shows the same ones. */
export function LaneOperatorControls(props: Props) {
  const { ops, standing } = props;
  const board = props.boardFolderPath ?? "";
  const taskId = normalizeTaskId(props.taskId);
  useActsWhileOpen(board, taskId);
  useLaneRounds(ops, board, taskId);
  const isPaused = isPausedState(standing.state);
  // A parked task can be started anew, whatever came of its last start.
  useEffectOnTurn(isPaused, () => dropFinishedActs(board, taskId, ({ name }) => name === "start"));
  // What a hold or a pause refused may be possible now.
  const isHeld = ops?.heldLanes.some((lane) => lane.taskId === taskId);
  useEffectOnTurn(!isHeld && !isPaused, () => dropFinishedActs(board, taskId, isRefused));

  if (!ops) {
    return (
      <LaneControlsNote>
        Operator controls need a verified board snapshot — none is loaded yet.
      </LaneControlsNote>
    );
  }
  if (ops.laneControlIntegrity !== "verified") {
    return <LaneControlsNote>{integrityNote(ops)}</LaneControlsNote>;
  }
  return (
    <>
      <TaskControls key={taskId} {...props} ops={ops} taskId={taskId} />
      {formerWork(ops, taskId).map((text) => (
        <LaneControlsNote key={text}>{text}</LaneControlsNote>
      ))}
    </>
  );
}

function LaneControlsNote({ children }: { children: ReactNode }) {
  return <p className="hint">{children}</p>;
}

function integrityNote(ops: OpsSnapshot): string {
  const problem = eventChainProblem(ops);
  if (problem === "unreadable") return eventChainTexts.unreadableControls;
  if (problem === "changed") return eventChainTexts.changedControls;
  return "Controls unavailable — the control record is unverifiable. Repair the event chain before applying a verb.";
}

interface TaskProps extends Props {
  ops: OpsSnapshot;
}

function TaskControls(props: TaskProps) {
  const { ops, taskId, packetPath, standing, startAgents = [], resumeRuns = [] } = props;
  const boardFolderPath = props.boardFolderPath ?? "";
  // What the operator uses stays in its place until he closes the panel.
  const [isReview, setIsReview] = useState(props.layout === "review");
  const acts = useLaneActsOfTask(boardFolderPath, taskId);
  const lanes = taskLanes(ops, taskId, packetPath);
  const starts = startsOf(props, acts);
  const isOnlyStart =
    startAgents.length > 0 &&
    resumeRuns.length === 0 &&
    standing.lanes.every(({ acts: possible }) => possible.includes("start")) &&
    // Requested changes whose instructions are still missing are written by the same control.
    !acts.some(({ name, phase }) => name === "changes" && phase.kind !== "sent") &&
    // What the operator wrote for the agent that had the task before can still be sent.
    lanes.command.every(({ laneId }) => lanesBefore(ops, taskId, laneId).size === 1);
  const views = isOnlyStart ? [] : lanes.hold.map((lane) => viewOf(props, lane, lanes, acts));
  const inSight = views.filter(({ isInSight }) => isInSight || !isReview);
  const { state, resumedState } = standing;
  const task = { taskId, packetPath, state, resumedState };
  const isAsked = standing.lanes.some(({ asksOperator }) => asksOperator);
  const hasReturned = standing.lanes.some(({ returned }) => returned !== undefined);
  // Nobody uses what stands beside finished work.
  if (!isReview && standing.stage === "merged" && props.layout === "review") setIsReview(true);
  const onPromoted = () => {
    // The task is finished, and that it was merged says enough.
    if (views.length === 1) {
      dropFinishedActs(boardFolderPath, taskId, ({ name }) => name === "accept");
    }
    void props.onRefresh();
  };
  return (
    <div className="stack">
      {state === "DEFERRED" && <ResumeTask {...task} />}
      <LaneStarts {...props} starts={starts} />
      {standing.lanes
        .toSorted((a, b) => byCollation(a.laneId, b.laneId))
        .map((lane) => (
          <AnswerAgent
            key={lane.laneId}
            {...{ boardFolderPath, taskId, packetPath, lane }}
            isRead={lane.agent === props.reviewedAgent}
          />
        ))}
      {state === "BLOCKED" && <ResumeTask {...task} isSecond={isAsked} />}
      <DispatchScreenStrip taskId={props.taskId} />
      <Lanes {...{ ...props, isReview, onPromoted }} views={inSight} isSeveral={views.length > 1} />
      {inSight.length === 0 && starts.length === 0 && !hasReturned && (
        <LaneControlsNote>
          {isReview ? "No return to adjudicate on this run yet." : noLaneNote(lanes)}
        </LaneControlsNote>
      )}
      {isReview && (
        <Disclosure
          className="more"
          summary="More — Hold · Steer / Reassign · Verify workspace · Stand down"
        >
          <div className="stack">
            {views.map((view) => (
              <div key={view.target.laneId} className="stack" data-agent={view.target.agentId}>
                {views.length > 1 && <p className="measured muted">{laneLabel(view.target)}</p>}
                <Verbs {...props} {...view} />
                {view.isCurrent && !view.areChecksInSight && (
                  <Checks {...props} target={view.target} next={view.own?.acts[0]} />
                )}
                {!view.isInSight && <LaneReviews {...props} laneId={view.target.laneId} />}
              </div>
            ))}
          </div>
        </Disclosure>
      )}
      <StartNotes {...{ starts, boardFolderPath, taskId }} />
    </div>
  );
}

interface LaneView {
  target: LaneTarget;
  hold: LaneHoldView;
  /** Its agent has the task. A lane that lost it can still be held. */
  isCurrent: boolean;
  own: LaneStanding | undefined;
  /** Its return is on screen, or none is. */
  isRead: boolean;
  isJudged: boolean;
  isInSight: boolean;
  areChecksInSight: boolean;
}

/**
 * What of a lane isn't hidden under "More": the next step, what has just finished, and why the work
 * can't be accepted.
 */
function viewOf(
  { ops, standing, reviewedAgent }: TaskProps,
  { target, view: hold }: TaskLanes["hold"][number],
  { command }: TaskLanes,
  acts: readonly BegunAct[],
): LaneView {
  const own = laneOf(standing, target.agentId);
  const isTold = acts.some(({ name, place }) => place.lane === target.laneId && isVerdict(name));
  const isAccepted = isAcceptedStage(own?.stage);
  // Whoever reads one return doesn't judge another.
  const isRead = !reviewedAgent || target.agentId === safeAgentSlug(reviewedAgent);
  const [next] = own?.acts ?? [];
  const isDecisive =
    acts.some(({ name }) => name === "checks") ||
    next !== "accept" ||
    // Then `ChecksInSight` decides.
    hasNoneToRun(ops, target.taskId, target.agentId);
  const needsHim = own !== undefined && (isJudgeable(own) || next === "checks");
  const isInSight = isTold || isAccepted || (isRead && needsHim);
  return {
    ...{ target, hold, own, isRead, isInSight },
    isCurrent: command.some(({ laneId }) => laneId === target.laneId),
    isJudged: isTold || isAccepted || isRead,
    areChecksInSight: isInSight && (next === "checks" || (own?.stage === "returned" && isDecisive)),
  };
}

interface LanesProps extends TaskProps {
  views: readonly LaneView[];
  isSeveral: boolean;
  isReview: boolean;
  onPromoted: () => void;
}

/**
 * Each lane with its next step. Where no return is on screen beside them, one is open at a time, at
 * first the one that waits for the operator.
 */
function Lanes({ views, isSeveral, isReview, ...props }: LanesProps) {
  const { ops, taskId, boardFolderPath, standing } = props;
  const [opened, open] = useState<string | null>();
  if (opened !== null && !views.some(({ target }) => target.laneId === opened)) {
    const next = nextLane(standing);
    const first = views.find(({ own }) => own !== undefined && own === next) ?? views[0];
    if (first) open(first.target.laneId);
  }
  return views.map((view) => {
    const { target, isCurrent } = view;
    const { laneId, agentId } = target;
    const canFold = isSeveral && isCurrent && props.reviewedAgent === undefined;
    const isOpen = isCurrent && (!canFold || laneId === opened);
    return (
      <div
        key={laneId}
        className={classNames("stack", isSeveral && "one-of-several", view.isRead && "read")}
        data-agent={agentId}
      >
        {canFold ? (
          <Button
            kind="quiet"
            small
            icon={isOpen ? ChevronDown : ChevronRight}
            aria-expanded={isOpen}
            onClick={() => open(isOpen ? null : laneId)}
          >
            {laneLabel(target)}
          </Button>
        ) : (
          isSeveral && <p className="measured muted">{laneLabel(target)}</p>
        )}
        {!isReview && <Verbs {...props} {...view} />}
        {isOpen && (
          <>
            {(view.areChecksInSight || (view.isRead && !isReview)) && (
              <ChecksInSight {...props} target={target} />
            )}
            <LaneReviews {...props} laneId={laneId} />
            {view.isJudged && <LaneVerdict {...props} target={target} />}
            {boardFolderPath && !isParkedState(standing.state) && (
              <MergeAccepted
                {...{ ops, boardFolderPath, taskId, agentId, standing }}
                onPromoted={props.onPromoted}
              />
            )}
          </>
        )}
      </div>
    );
  });
}

function Verbs({ ops, boardFolderPath, target, hold, isCurrent }: TaskProps & LaneView) {
  return (
    <div className="line verbs">
      <LaneHoldControl {...{ boardFolderPath, target, ops }} holdView={hold} />
      {isCurrent && <LaneCommandControl {...{ boardFolderPath, target, ops }} />}
    </div>
  );
}

interface LaneProps extends TaskProps {
  target: LaneTarget;
}

/** Only for these is git asked what lies in the lane's copy. */
function ChecksInSight(props: LaneProps) {
  const { ops, boardFolderPath, target, standing } = props;
  const lane = laneOf(standing, target.agentId);
  const { next, obstacle } = useNextStep({ ops, boardFolderPath, taskId: target.taskId, lane });
  // Without checks, a run only notices what the operator has committed himself.
  const isOfUse = next === "checks" || (next === "requestChanges" && obstacle !== "conflict");
  if (isOfUse || !hasNoneToRun(ops, target.taskId, target.agentId)) {
    return <Checks {...props} next={next} />;
  }
  // Beside a return on screen, it is said there.
  if (props.reviewedAgent !== undefined || !lane?.acts.includes("accept")) return null;
  const { state } = laneVerifyRecord(ops, target.taskId, target.agentId);
  return <p className="muted">{verifyStateBanner(state).detail}</p>;
}

interface ChecksProps extends LaneProps {
  next: StandingAct | undefined;
}

function Checks({ ops, target, boardFolderPath, verifyDisabled, next, ...props }: ChecksProps) {
  const { state, pin } = laneVerifyRecord(ops, target.taskId, target.agentId);
  const lane = laneOf(props.standing, target.agentId);
  const isAtWork = lane === undefined || lane.stage === "working";
  return (
    pin && (
      <WorkspaceVerifyStrip
        state={state}
        boardFolderPath={boardFolderPath}
        packetPath={pin.packetPath || target.packetPath}
        taskId={target.taskId}
        workspacePath={pin.workspacePath}
        isNext={next === "checks"}
        // Another agent works in a copy of its own.
        disabled={verifyDisabled && isAtWork}
        onVerified={props.onRefresh}
      />
    )
  );
}
