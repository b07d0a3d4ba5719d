/*
 * Puts together the actions on one agent's lane from the board, the lane's evidence and its hold.
 * A lane that hasn't returned gets an answer box, the verdict and hold controls, and a way to
 * start or resume. A returned lane gets these plus checks, reviews, the accept note, merging and
 * reconciling. The controls share one target, one standing and one packet path, all computed at
 * the top, so they act on the same lane. Most of them report back through the board's refresh,
 * which brings new props and a new render.
 */
import { nextLane } from "../../../common/board/nextActs.js";
import {
  isAcceptedStage,
  isSetAside,
  laneOf,
  type TaskStanding,
} from "../../../common/board/standing.js";
import { agentDisplayName, nameOnBoard } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { AnswerAgent } from "../../laneControls/AnswerAgent.js";
import { phaseOn, useLaneActsOfTask } from "../../laneControls/acts/laneActs.js";
import { resumableRun } from "../../laneControls/acts/resumeRun.js";
import { LaneHoldControl } from "../../laneControls/LaneHoldControl.js";
import { LaneReviews } from "../../laneControls/LaneReviews.js";
import { LaneStartControl } from "../../laneControls/LaneStartControl.js";
import { LaneVerdict } from "../../laneControls/LaneVerdict.js";
import { MergeLane } from "../../laneControls/MergeLane.js";
import { PolicyScopeCheck } from "../../laneControls/PolicyScopeCheck.js";
import { ReconcilePanel } from "../../laneControls/ReconcilePanel.js";
import { StartNotes } from "../../laneControls/StartNotes.js";
import { useNextStep } from "../../laneControls/useNextStep.js";
import { WorkspaceVerifyStrip } from "../../laneControls/WorkspaceVerifyStrip.js";
import { acceptedWork, isOnlyReviewed } from "../../lanes/acceptedWork.js";
import type { LaneHoldView } from "../../lanes/laneHold.js";
import { laneTarget, normalizeTaskId } from "../../lanes/laneTarget.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { type BoardRead, crewLaneKey, type LaneEvidence } from "../state/laneEvidence.js";
import { noteReconciled } from "../state/provenPlan.js";
import { useTaskPageStore } from "../state/taskPageStore.js";

interface Props {
  lane: CrewLaneStatus;
  taskId: string;
  /**
   * Not nullable here: the caller renders these controls only once the board has been read.
   */
  read: BoardRead;
  /**
   * Undefined when the read has nothing for this lane, so each use below needs a fallback.
   */
  evidence: LaneEvidence | undefined;
  hold: LaneHoldView;
  isLaunching: boolean;
}

/** The actions on one agent's lane, the same as on every other page. */
export function CrewLaneControls({ lane, read, evidence, hold, isLaunching, ...props }: Props) {
  const page = useTaskPageStore();
  const onRefresh = useBoard((board) => board.refresh);
  // Normalized first, because the packet lookup, the target and the child controls all use this
  // form of the id.
  const taskId = normalizeTaskId(props.taskId);
  const packet = useBoard((board) => board.packetsById.get(taskId));
  const { ops, boardFolderPath } = read;
  const agentId = lane.id;
  const heldPacket = hold.kind === "held" ? hold.hold.packetPath : "";
  // Tries the board's packet, then the dispatch pin, then the hold. The operator || is used so
  // that an empty path also falls through to the next source.
  const packetPath = packet?.filePath || evidence?.pin?.packetPath || heldPacket || "";
  // Stays null without a pin, which tells the checks below that no workspace is known.
  const workspacePath = evidence?.pin?.workspacePath ?? null;
  // May be empty, in which case the verdict and the hold control are left out and the lane id
  // passed on is undefined.
  const target = laneTarget({ taskId, agentId, packetPath });
  // The same key under which the row looks up evidence. It also marks the lane as witnessed or
  // reconciled below.
  const key = crewLaneKey(lane) ?? "";
  const standing = standingOnBoard({
    ...{ ops, taskId, state: packet?.state ?? "UNKNOWN" },
    runs: useBoardRuns(),
  });
  // The standing covers all lanes of the task, and this picks the agent's own. It is undefined if
  // the board doesn't list the agent, so later uses check for it.
  const own = laneOf(standing, agentId);
  const { next } = useNextStep({ ops, boardFolderPath, taskId, lane: own });
  const isReturned = lane.status === "returned";
  // The receipt says it already.
  const acts = useLaneActsOfTask(boardFolderPath, taskId);
  // While the accept action's own receipt is on the page, the Accepted note is held back so that
  // the same thing isn't said twice.
  const isJustAccepted = phaseOn(acts, "accept", target?.laneId)?.kind === "accepted";

  // Disabled unless the hold is known to be absent: a hold that can't be verified blocks a verdict
  // just as a real one does.
  const verdict = target && (
    <LaneVerdict
      {...{ ops, boardFolderPath, target, standing, onRefresh }}
      disabled={isLaunching || hold.kind !== "unheld"}
    />
  );
  // The hold control stays usable while the verdict is disabled, since it is the way to deal with
  // the hold.
  const decide = (
    <div className="line">
      {verdict}
      {target && <LaneHoldControl {...{ boardFolderPath, target, ops }} holdView={hold} />}
    </div>
  );
  // Needs the agent's own standing, so an agent the board doesn't list gets no answer box.
  const answer = own && <AnswerAgent {...{ boardFolderPath, taskId, packetPath }} lane={own} />;
  // Checks, reviews and merging need returned work, so a lane still out ends here with the shorter
  // set.
  if (!isReturned) {
    return (
      <>
        {answer}
        {decide}
        {!isLaunching && (
          <ResumeRun
            {...{ ops, boardFolderPath, taskId, agentId, packetPath, standing, onRefresh }}
          />
        )}
      </>
    );
  }
  // Changes when either the return or the dispatch does. Sent on a second time, the same agent
  // gets a new id and so fresh panels.
  const returnId = `${evidence?.returnAnchor}:${evidence?.pin?.dispatchId}`;
  // Checks are marked as next only if this lane is also the one the whole task should turn to.
  // Merging is hidden for work set aside, except when it is already merged or the agent has no
  // standing.
  return (
    <>
      {answer}
      <WorkspaceVerifyStrip
        state={evidence?.state ?? { kind: "never_run" }}
        boardFolderPath={boardFolderPath}
        packetPath={packetPath || null}
        taskId={taskId}
        workspacePath={workspacePath}
        isNext={next === "checks" && own === nextLane(standing)}
        disabled={isLaunching}
        onVerified={onRefresh}
      />
      <LaneReviews
        {...{ ops, boardFolderPath, taskId, packetPath, onRefresh }}
        laneId={target?.laneId}
      />
      {decide}
      {!isLaunching && (
        <ResumeRun
          {...{ ops, boardFolderPath, taskId, agentId, packetPath, standing, onRefresh }}
        />
      )}
      {!isJustAccepted && (
        <Accepted
          {...{ ops, taskId, agentId, standing }}
          isProven={evidence?.state.kind === "passed"}
        />
      )}
      <p>
        <LinkButton onClick={() => page.setState({ witnessedLane: key })}>
          Resolve verification →
        </LinkButton>
      </p>
      {(own?.stage === "merged" || !own || !isSetAside(own)) && (
        <MergeLane
          {...{ ops, boardFolderPath, taskId, agentId, standing }}
          disabled={isLaunching}
          onPromoted={onRefresh}
        />
      )}
      <Disclosure summary="More — what it touched · what it says of itself">
        {/* The key resets the result for each new return. */}
        <div key={returnId} className="stack">
          <PolicyScopeCheck
            {...{ boardFolderPath, taskId, workspacePath }}
            disabled={isLaunching}
          />
          <ReconcilePanel
            {...{ boardFolderPath, taskId, agentId, workspacePath, returnId }}
            {...(lane.reportPath && { reportPath: lane.reportPath })}
            {...(lane.returnVerdict && { narrative: lane.returnVerdict })}
            disabled={isLaunching}
            onReconciled={({ method, claimsSent }) => {
              // A reconciliation counts only if a method ran and at least one claim was sent. With
              // method "none", or with 0 claims, nothing is noted for this lane.
              if (method !== "none" && claimsSent > 0) noteReconciled(read, key);
            }}
          />
        </div>
      </Disclosure>
    </>
  );
}

/** Only one agent's work on a task is accepted. This says whose. */
function Accepted({ standing, taskId, agentId, isProven, ops }: AcceptedProps) {
  // Looks through all lanes of the task, not just this agent's, since another agent's work may be
  // the accepted one.
  const taken = standing.lanes.find(({ stage }) => isAcceptedStage(stage));
  if (!taken) return null;
  if (taken.agent === agentId) {
    // The text is the same with or without passed checks. Only the style differs, so acceptance
    // isn't shown as proof.
    return <p className={isProven ? "verified" : "muted"}>The work on {taskId} was accepted.</p>;
  }
  // The work of this agent still waits.
  if (isOnlyReviewed(acceptedWork(ops, taskId))) return null;
  // Reached only when another agent's work was taken and the acceptance is more than a review.
  return (
    <p className="muted">
      {taskId} was accepted with the work of {agentDisplayName(taken.agent)}.
    </p>
  );
}

interface LaneOf {
  taskId: string;
  agentId: string;
}

/**
 * The standing is the whole task's, because the note may have to name another agent.
 */
interface AcceptedProps extends LaneOf {
  ops: BoardRead["ops"];
  standing: TaskStanding;
  /** Its checks passed. */
  isProven: boolean;
}

interface ResumeProps extends LaneOf {
  ops: BoardRead["ops"];
  boardFolderPath: string;
  packetPath: string;
  standing: TaskStanding;
  onRefresh: () => void;
}

/**
 * For an agent that received the task but was never started, or whose run returned nothing. Without
 * a copy, it has to be started again. One that Ostrand can't run gets its instructions by hand.
 */
function ResumeRun({ ops, boardFolderPath, taskId, agentId, standing, ...props }: ResumeProps) {
  const runs = useBoardRuns();
  // Finds a run of this agent that can be taken up again. If there is none, the start control gets
  // no resume and starts anew.
  const resume = resumableRun({ ops, taskId, standing, runs, agentId });
  // Looks at the first act only. A lane where "start" comes later in the list doesn't count as one
  // that must be started.
  const mustStart = laneOf(standing, agentId)?.acts[0] === "start";
  // With neither a run to resume nor a start due, nothing is shown, so callers can render this for
  // lanes in any state.
  if (!resume && !mustStart) return null;
  // The same object goes to both the control and its notes, so both speak of the same agent and
  // label.
  const agent = { agentId, label: nameOnBoard(agentId, ops.agents) };
  return (
    <>
      <LaneStartControl
        boardFolderPath={boardFolderPath}
        packetPath={props.packetPath || null}
        taskId={taskId}
        agent={agent}
        resume={resume}
        onDispatched={props.onRefresh}
      />
      <StartNotes
        {...{ boardFolderPath, taskId }}
        starts={[{ agent, ...(resume && { resume }) }]}
      />
    </>
  );
}
