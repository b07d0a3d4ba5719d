import { Fragment, type ReactNode, useRef } from "react";
import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  isAcceptedStage,
  laneOf,
  type StandingAct,
  type TaskStanding,
} from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { eventChainProblem, eventChainTexts } from "../board/eventChainProblem.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { lanesBefore } from "../lanes/laneAssignments.js";
import { type LaneTarget, laneLabel, normalizeTaskId } from "../lanes/laneTarget.js";
import { noLaneNote, type TaskLanes, taskLanes } from "../lanes/taskLanes.js";
import { laneVerifyRecord } from "../lanes/verifyState.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { useStillWhileInUse } from "../lib/useStillWhileInUse.js";
import { AnswerAgent } from "./AnswerAgent.js";
import {
  type BegunAct,
  dropFinishedActs,
  useActsWhileOpen,
  useLaneActsOfTask,
} from "./acts/laneActs.js";
import { isUnderWay } from "./acts/requestChanges.js";
import type { ResumableRun } from "./acts/resumeRun.js";
import type { StartAgent } from "./acts/startLane.js";
import { formerWork } from "./commandLimits.js";
import { DispatchScreenStrip } from "./DispatchScreenStrip.js";
import { LaneCommandControl } from "./LaneCommandControl.js";
import { LaneHoldControl } from "./LaneHoldControl.js";
import { LaneReviews } from "./LaneReviews.js";
import { LaneStartControl } from "./LaneStartControl.js";
import { isJudgeable, isVerdict, LaneVerdict, type ReviewVerdict } from "./LaneVerdict.js";
import { ResumeTask } from "./ResumeTask.js";
import { WorkspaceVerifyStrip } from "./WorkspaceVerifyStrip.js";
import "./laneVerdict.css";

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
  /** `review` shows the verdict first and everything else under "More". */
  layout?: "stack" | "review";
  /** That return holds changes that aren't committed, so checks wouldn't help. */
  isUncommitted?: boolean | undefined;
  /** The agent whose return is on screen, if there are several. The verdict applies to that one. */
  reviewedAgent?: string | null;
  /** Shown below the verdict: the merge of accepted work. */
  afterVerdict?: ReactNode;
  onReviewed?: (verdict: ReviewVerdict) => void;
}

/** All actions on the lanes of one task. Every page shows the same ones. */
export function LaneOperatorControls(props: Props) {
  const { ops, standing } = props;
  const board = props.boardFolderPath ?? "";
  const taskId = normalizeTaskId(props.taskId);
  useActsWhileOpen(board, taskId);
  const dropStart = () => dropFinishedActs(board, taskId, (name) => name === "start");
  const isReturned = standing.stage === "returned";
  // A new return has come in, so the results on screen are about the previous one.
  useEffectOnTurn(isReturned, () => dropFinishedActs(board, taskId));
  // The run on screen is over: its return was judged, or the task can be started again.
  useEffectOnTurn(!isReturned, dropStart);
  // An agent that couldn't go on has returned, so that it was started before.
  useEffectOnTurn(
    standing.lanes.some(({ returned }) => returned !== undefined),
    dropStart,
  );
  // A task that was set aside goes on, and its last run says nothing about the next.
  useEffectOnTurn(standing.state !== "BLOCKED" && standing.state !== "DEFERRED", dropStart);
  const { startAgents = [] } = props;
  useEffectOnTurn(startAgents.length > 0, dropStart);
  // Removes refusals that were caused by the hold.
  useEffectOnTurn(!ops?.heldLanes.some((lane) => lane.taskId === taskId), () =>
    dropFinishedActs(board, taskId, (name) => name === "start" || name === "accept"),
  );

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
  const { packetPath } = props;
  const { state, resumedState } = standing;
  const task = { taskId, packetPath, state, resumedState };
  const asking = standing.lanes.filter(({ asksOperator }) => asksOperator);
  return (
    <>
      {asking.map(({ agent, laneId }, index) => (
        <AnswerAgent
          key={laneId}
          boardFolderPath={board}
          target={{ taskId, agentId: agent, laneId, packetPath }}
          agent={nameOnBoard(agent, ops.agents)}
          blocked={task}
        >
          {() => index === 0 && <ResumeTask {...task} isSecond />}
        </AnswerAgent>
      ))}
      {asking.length === 0 && <ResumeTask {...task} />}
      <TaskControls {...props} ops={ops} taskId={taskId} />
      {formerWork(ops, taskId).map((text) => (
        <LaneControlsNote key={text}>{text}</LaneControlsNote>
      ))}
    </>
  );
}

export function LaneControlsNote({ children }: { children: ReactNode }) {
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
  const { ops, boardFolderPath, taskId, packetPath, standing } = props;
  const { startAgents = [], resumeRuns = [] } = props;
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  const lanes = taskLanes(ops, taskId, packetPath);
  const panel = useRef<HTMLDivElement>(null);
  const isSingle = useStillWhileInUse(lanes.command.length < 2, panel);
  const isOnlyStart =
    startAgents.length > 0 &&
    resumeRuns.length === 0 &&
    standing.lanes.every(({ acts: possible }) => possible.includes("start"));
  // Requested changes whose instructions are still missing are written by the same control.
  const isSentBack = acts.some(({ name, phase }) => name === "changes" && phase.kind !== "sent");
  if (isOnlyStart && !isSentBack) {
    const isBegun = acts.some(({ name, phase }) => name === "start" && "run" in phase);
    // The task was given to another agent. Text that the operator wrote for the previous one can
    // still be sent.
    const isMoved = lanes.command.some(({ laneId }) => lanesBefore(ops, taskId, laneId).size > 1);
    return (
      <div className="stack">
        <Starts {...props} acts={acts} />
        {isBegun && <DispatchScreenStrip taskId={props.taskId} />}
        {isMoved && (
          <div className="line">
            <Holds {...props} lanes={lanes} />
            {lanes.command.map((target) => (
              <Commands key={target.laneId} {...props} target={target} />
            ))}
          </div>
        )}
      </div>
    );
  }

  const hasStarts = startsOf(props, acts).length > 0;
  const started = hasStarts && <Starts {...props} acts={acts} />;
  if (lanes.hold.length === 0) {
    return started || <LaneControlsNote>{noLaneNote(lanes)}</LaneControlsNote>;
  }
  return props.layout === "review" ? (
    <ReviewLayout {...props} lanes={lanes} acts={acts} started={started} />
  ) : (
    <div ref={panel} className="stack">
      {started}
      <DispatchScreenStrip taskId={props.taskId} />
      {isSingle ? (
        lanes.command.map((target) => (
          <Fragment key={target.laneId}>
            <div className="line">
              <Holds {...props} lanes={lanes} />
              <Commands {...props} target={target} />
            </div>
            <Checks {...props} target={target} />
            <LaneVerdict {...props} target={target} />
          </Fragment>
        ))
      ) : (
        <>
          <Holds {...props} lanes={lanes} />
          {lanes.command.map((target) => (
            // The shared name lets only one of them be open at a time, at first the one with the next
            // step.
            <Disclosure
              key={target.laneId}
              name="lanes"
              summary={laneLabel(target)}
              open={target.agentId === props.standing.lanes[0]?.agent}
            >
              <div className="stack">
                <Commands {...props} target={target} />
                <Checks {...props} target={target} />
                <LaneVerdict {...props} target={target} />
              </div>
            </Disclosure>
          ))}
        </>
      )}
      <LaneReviews {...props} />
    </div>
  );
}

interface Start {
  agent: StartAgent;
  resume?: ResumableRun;
}

/**
 * Each agent that can be started or run now, and what was started here. That stays on screen even if
 * the board already offers the next step.
 */
function startsOf(
  { ops, taskId, standing, startAgents = [], resumeRuns = [] }: TaskProps,
  acts: readonly BegunAct[],
): Start[] {
  const offered: Start[] = [
    ...resumeRuns.map((resume) => ({
      agent: { agentId: resume.agentId, label: nameOnBoard(resume.agentId, ops.agents) },
      resume,
    })),
    ...startAgents.map((agent) => ({ agent })),
  ];
  const laneIdOf = ({ agent }: Start) => laneControlId(taskId, agent.agentId);
  // A run that starts before the requested changes are written would follow the old instructions.
  const isBeingWritten = (start: Start) =>
    acts.some(
      ({ name, phase, place }) =>
        name === "changes" &&
        place.lane === laneIdOf(start) &&
        (isUnderWay(phase) || (!start.resume && phase.kind !== "sent")),
    );
  const known = new Set(offered.map(laneIdOf));
  // Its question says more than that its run has ended.
  for (const { laneId, asksOperator } of standing.lanes) if (asksOperator) known.add(laneId);
  const begun = acts.flatMap((act) =>
    act.name === "start" && !known.has(act.place.lane) ? { agent: act.phase.agent } : [],
  );
  return [...offered.filter((start) => !isBeingWritten(start)), ...begun];
}

const STARTS: ReadonlySet<StandingAct> = new Set<StandingAct>([
  "start",
  "run",
  "runAgain",
  "handOver",
]);

function Starts({ acts, ...props }: TaskProps & { acts: readonly BegunAct[] }) {
  const { acts: possible, stage } = props.standing;
  const [next] = possible;
  // Nothing waits for the operator on finished work, also if another agent could go on.
  const isNext = next ? STARTS.has(next) : !isAcceptedStage(stage);
  return startsOf(props, acts).map(({ agent, resume }, index) => (
    <LaneStartControl
      key={agent.agentId}
      boardFolderPath={props.boardFolderPath}
      packetPath={props.packetPath || null}
      taskId={props.taskId}
      agent={agent}
      resume={resume}
      isSecond={!isNext || index > 0}
      onDispatched={props.onRefresh}
    />
  ));
}

interface LayoutProps extends TaskProps {
  lanes: TaskLanes;
  acts: readonly BegunAct[];
  /** The agents that wait for their run while another one's return is judged. */
  started: ReactNode;
}

function ReviewLayout(props: LayoutProps) {
  const { lanes, acts, standing } = props;
  const isSeveral = lanes.command.length > 1;
  const reviewed = lanes.command.find(
    ({ agentId }) => props.reviewedAgent && agentId === safeAgentSlug(props.reviewedAgent),
  );
  const others = lanes.command.filter((target) => target !== reviewed);
  const reviewedFirst = reviewed ? [reviewed, ...others] : others;
  const isTold = ({ laneId }: LaneTarget) =>
    acts.some(({ name, place }) => place.lane === laneId && isVerdict(name));
  const isReturned = standing.lanes.some(
    ({ stage, asksOperator }) => stage === "returned" || asksOperator,
  );
  const standingOf = ({ agentId }: LaneTarget) => laneOf(standing, agentId);
  // Also accepted work can need new checks.
  const needsChecks = (target: LaneTarget) => standingOf(target)?.acts[0] === "checks";
  const verdicts = reviewedFirst.filter((target) => {
    const lane = standingOf(target);
    const isOnScreen = !reviewed || target === reviewed;
    const isOpen = lane !== undefined && isJudgeable(lane);
    return isTold(target) || (isOnScreen && (isOpen || needsChecks(target)));
  });
  // Three things are never hidden under "More": the next step, what has just finished, and why the
  // work can't be accepted.
  const areChecksInSight = (target: LaneTarget) => {
    const lane = standingOf(target);
    const isDecisive = acts.some(({ name }) => name === "checks") || lane?.acts[0] !== "accept";
    const isShown = needsChecks(target) || (lane?.stage === "returned" && isDecisive);
    return verdicts.includes(target) && isShown;
  };
  return (
    <div className="stack">
      <DispatchScreenStrip taskId={props.taskId} />
      {verdicts.map((target) => (
        <div key={target.laneId} className="stack">
          {isSeveral && <p className="measured muted">{laneLabel(target)}</p>}
          {areChecksInSight(target) && <Checks {...props} target={target} areInReview />}
          {(standingOf(target)?.stage === "returned" || needsChecks(target)) && (
            <LaneReviews {...props} laneId={target.laneId} />
          )}
          <div className="lane-verdict">
            <LaneVerdict {...props} target={target} />
          </div>
        </div>
      ))}
      {props.afterVerdict}
      {props.started}
      {verdicts.length === 0 && !props.afterVerdict && !props.started && !isReturned && (
        <LaneControlsNote>No return to adjudicate on this run yet.</LaneControlsNote>
      )}
      <Disclosure summary="More — Hold · Steer / Reassign · Verify workspace · Stand down">
        <div className="stack">
          <Holds {...props} />
          {reviewedFirst.map((target) => (
            <div key={target.laneId} className="stack">
              {isSeveral && <p className="measured muted">{laneLabel(target)}</p>}
              <Commands {...props} target={target} />
              {!areChecksInSight(target) && <Checks {...props} target={target} />}
            </div>
          ))}
          {verdicts.length === 0 && <LaneReviews {...props} />}
        </div>
      </Disclosure>
    </div>
  );
}

/** Opens "More" and focuses the button that runs the lane's checks. */
export function showLaneChecks(controls: HTMLElement | null): void {
  const strip = controls?.querySelector<HTMLElement>("[data-testid=verify-strip] button");
  const more = strip?.closest("details");
  if (more) more.open = true;
  strip?.focus();
}

function Holds({ lanes, ops, boardFolderPath }: TaskProps & { lanes: TaskLanes }) {
  return lanes.hold.map(({ target, view }) => (
    <div key={target.laneId} className="line">
      {lanes.hold.length > 1 && <span className="measured muted">{laneLabel(target)}</span>}
      <LaneHoldControl {...{ boardFolderPath, target, ops }} holdView={view} />
    </div>
  ));
}

interface LaneProps extends TaskProps {
  target: LaneTarget;
  areInReview?: boolean;
}

function Commands({ ops, target, boardFolderPath }: LaneProps) {
  return <LaneCommandControl {...{ boardFolderPath, target, ops }} />;
}

function Checks({ ops, target, boardFolderPath, verifyDisabled, ...props }: LaneProps) {
  const { state, pin } = laneVerifyRecord(ops, target.taskId, target.agentId);
  const own = laneOf(props.standing, target.agentId);
  const isAtWork = own === undefined || own.stage === "working";
  return (
    pin && (
      <WorkspaceVerifyStrip
        state={state}
        boardFolderPath={boardFolderPath}
        packetPath={pin.packetPath || target.packetPath}
        taskId={target.taskId}
        workspacePath={pin.workspacePath}
        isNext={props.areInReview && own?.acts[0] === "checks" && !props.isUncommitted}
        // Another agent works in a copy of its own.
        disabled={verifyDisabled && isAtWork}
        onVerified={props.onRefresh}
      />
    )
  );
}
