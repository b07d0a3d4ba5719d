import type { AcceptedTask } from "../../../common/board/opsSnapshot.js";
import { RETURN_ON_TABLE_STATES, type StateRead } from "../../../common/board/packet/states.js";
import { agentDisplayName, nameOnBoard } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { useLaneActsOfTask } from "../../laneControls/acts/laneActs.js";
import { resumeRunChoice } from "../../laneControls/acts/resumeRun.js";
import { LandLane } from "../../laneControls/LandLanes.js";
import { LaneHoldControl } from "../../laneControls/LaneHoldControl.js";
import { LaneReviews } from "../../laneControls/LaneReviews.js";
import { LaneStartControl } from "../../laneControls/LaneStartControl.js";
import { LaneVerdict } from "../../laneControls/LaneVerdict.js";
import { PolicyScopeCheck } from "../../laneControls/PolicyScopeCheck.js";
import { ReconcilePanel } from "../../laneControls/ReconcilePanel.js";
import { WorkspaceVerifyStrip } from "../../laneControls/WorkspaceVerifyStrip.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import type { LaneHoldView } from "../../lanes/laneHold.js";
import { laneTarget, normalizeTaskId } from "../../lanes/laneTarget.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { type BoardRead, crewLaneKey, type LaneEvidence } from "../laneEvidence.js";
import { noteReconciled } from "../page/provenPlan.js";
import { useTaskPageStore } from "../page/taskPageStore.js";
import { awaitedAgents } from "./awaitedAgents.js";

interface Props {
  lane: CrewLaneStatus;
  taskId: string;
  read: BoardRead;
  evidence: LaneEvidence | undefined;
  hold: LaneHoldView;
  isLaunching: boolean;
}

/** The actions on one agent's lane, the same as on every other page. */
export function CrewLaneControls({ lane, read, evidence, hold, isLaunching, ...props }: Props) {
  const page = useTaskPageStore();
  const refresh = useBoard((board) => board.refresh);
  const taskId = normalizeTaskId(props.taskId);
  const packet = useBoard((board) => board.packetsById.get(taskId));
  const { ops, boardFolderPath } = read;
  const agentId = lane.id;
  const heldPacket = hold.kind === "held" ? hold.hold.packetPath : "";
  const packetPath = evidence?.pin?.packetPath || heldPacket || packet?.filePath || "";
  const workspacePath = evidence?.pin?.workspacePath ?? null;
  const target = laneTarget({ taskId, agentId, packetPath });
  const key = crewLaneKey(lane) ?? "";
  const state = packet?.state ?? "UNKNOWN";
  const isReturned = lane.status === "returned";
  // The receipt says it already.
  const isJustAccepted = useLaneActsOfTask(boardFolderPath, taskId).some(
    ({ name, place, phase }) =>
      name === "accept" && place.lane === target?.laneId && phase.kind === "accepted",
  );
  const onRefresh = () => void refresh();

  const holdControl = target && (
    <LaneHoldControl
      boardFolderPath={boardFolderPath}
      target={target}
      holdView={hold}
      ops={ops}
      agentLabel={agentDisplayName(agentId)}
      onRefresh={onRefresh}
    />
  );
  const verdict = target && (
    <LaneVerdict
      {...{ ops, boardFolderPath, target, onRefresh }}
      reviewable={isReturned && RETURN_ON_TABLE_STATES.has(state)}
      disabled={isLaunching || hold.kind !== "unheld"}
    />
  );
  if (!isReturned) {
    return (
      <>
        <div className="line">
          {verdict}
          {holdControl}
        </div>
        {!isLaunching && (
          <ResumeRun {...{ ops, boardFolderPath, taskId, agentId, packetPath, state, onRefresh }} />
        )}
      </>
    );
  }
  const returnId = `${evidence?.returnAnchor}:${evidence?.pin?.dispatchId}`;
  const awaited = state === "IN_PROGRESS" ? awaitedAgents(ops, taskId, agentId) : [];
  return (
    <>
      <WorkspaceVerifyStrip
        state={evidence?.state ?? { kind: "never_run" }}
        boardFolderPath={boardFolderPath}
        packetPath={packetPath || null}
        taskId={taskId}
        workspacePath={workspacePath}
        disabled={isLaunching}
        onVerified={onRefresh}
      />
      <LaneReviews
        {...{ ops, boardFolderPath, taskId, packetPath, onRefresh }}
        laneId={target?.laneId}
      />
      <div className="line">
        {verdict}
        {holdControl}
      </div>
      {awaited.length > 0 && (
        <p className="hint">
          {taskId} is in progress again. This work can be accepted or sent back once{" "}
          {awaited.map((agent) => nameOnBoard(agent, ops.agents)).join(" and ")} has returned.
        </p>
      )}
      {!isJustAccepted && (
        <Accepted taken={acceptedWork(ops, taskId, state)} {...{ taskId, agentId }} />
      )}
      <p>
        <LinkButton onClick={() => page.setState({ witnessedLane: key })}>
          Resolve verification →
        </LinkButton>
      </p>
      <LandLane
        {...{ ops, boardFolderPath, taskId, agentId }}
        disabled={isLaunching}
        onPromoted={onRefresh}
      />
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
              if (method !== "none" && claimsSent > 0) noteReconciled(page, key);
            }}
          />
        </div>
      </Disclosure>
    </>
  );
}

/**
 * All agents of a task share its State, but only one agent's work was accepted. This says whose.
 */
function Accepted({ taken, taskId, agentId }: { taken: AcceptedTask | undefined } & LaneOf) {
  if (!taken) return null;
  const { agent = agentId } = taken;
  if (agent === agentId) {
    return <p className="verified">The work on {taskId} was accepted.</p>;
  }
  return (
    <p className="muted">
      {taskId} was accepted with the work of {agentDisplayName(agent)}.
    </p>
  );
}

interface LaneOf {
  taskId: string;
  agentId: string;
}

interface ResumeProps extends LaneOf {
  ops: BoardRead["ops"];
  boardFolderPath: string;
  packetPath: string;
  state: StateRead;
  onRefresh: () => void;
}

/**
 * For an agent that received the task but was never started, or whose run returned nothing. Without
 * a copy, it has to be started again.
 */
function ResumeRun({ ops, boardFolderPath, taskId, agentId, state, ...props }: ResumeProps) {
  const runs = useBoardRuns();
  const choice = resumeRunChoice({ ops, taskId, state, runs, agentId });
  const resume = choice?.kind === "run" ? choice : undefined;
  // The row itself has the instructions for an agent that is opened by hand.
  if (!choice || resume?.canRun === false) return null;
  return (
    <LaneStartControl
      boardFolderPath={boardFolderPath}
      packetPath={props.packetPath || null}
      taskId={taskId}
      agent={{ agentId, label: nameOnBoard(agentId, ops.agents) }}
      resume={resume}
      onDispatched={props.onRefresh}
    />
  );
}
