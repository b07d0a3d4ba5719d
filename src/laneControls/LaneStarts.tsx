import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  isAcceptedStage,
  laneOf,
  type StandingAct,
  type TaskStanding,
} from "../../common/board/standing.js";
import { byCollation } from "../../common/lib/signalText.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { type BegunAct, phaseOn } from "./acts/laneActs.js";
import { isUnderWay } from "./acts/requestChanges.js";
import type { ResumableRun } from "./acts/resumeRun.js";
import type { StartAgent } from "./acts/startLane.js";
import { LaneStartControl } from "./LaneStartControl.js";

interface Offers {
  ops: OpsSnapshot;
  taskId: string;
  standing: TaskStanding;
  /** The agents with which the task can be started. */
  startAgents?: readonly StartAgent[];
  /** The agents whose next step is a run. */
  resumeRuns?: readonly ResumableRun[];
}

/** An agent that can be started or run. */
export interface Start {
  agent: StartAgent;
  resume?: ResumableRun;
}

/**
 * Each agent that can be started or run now, and what was started here. That stays on screen even if
 * the board already offers the next step.
 */
export function startsOf(
  { ops, taskId, standing, startAgents = [], resumeRuns = [] }: Offers,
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
  const isBeingWritten = (start: Start) => {
    const changes = phaseOn(acts, "changes", laneIdOf(start));
    return isUnderWay(changes) || (!start.resume && changes && changes.kind !== "sent");
  };
  const known = new Set(offered.map(laneIdOf));
  // Its question, or the operator's accept of its work or another's, says more than that its run has
  // ended.
  for (const { laneId, asksOperator, stage } of standing.lanes) {
    if (asksOperator || isAcceptedStage(stage) || stage === "notChosen") known.add(laneId);
  }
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

interface Props {
  starts: readonly Start[];
  boardFolderPath: string | null;
  taskId: string;
  packetPath: string;
  standing: TaskStanding;
  /** The agent whose return is on screen. Its next step comes first. */
  reviewedAgent?: string | null | undefined;
  /** Reads the board again. */
  onRefresh: () => Promise<unknown>;
}

/** Starts and runs agents, in an order that doesn't change with the news. */
export function LaneStarts({ starts, standing, reviewedAgent, ...props }: Props) {
  const { acts: possible, stage } = standing;
  const [next] = possible;
  // Nothing waits for the operator on finished work, also if another agent could go on.
  const isNext = next ? STARTS.has(next) : !isAcceptedStage(stage);
  const [ofReviewed] = laneOf(standing, reviewedAgent ?? "")?.acts ?? [];
  const first =
    ofReviewed && STARTS.has(ofReviewed)
      ? starts.find(({ agent }) => safeAgentSlug(agent.agentId) === reviewedAgent)
      : isNext && starts[0];
  const sorted = starts.toSorted((a, b) => byCollation(a.agent.agentId, b.agent.agentId));
  return sorted.map(({ agent, resume }) => (
    <LaneStartControl
      key={agent.agentId}
      boardFolderPath={props.boardFolderPath}
      packetPath={props.packetPath || null}
      taskId={props.taskId}
      agent={agent}
      resume={resume}
      isSecond={!first || agent !== first.agent}
      onDispatched={props.onRefresh}
    />
  ));
}
