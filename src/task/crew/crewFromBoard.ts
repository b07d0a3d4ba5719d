/**
 * Determines the progress of a project's agents from the board. If the board has nothing newer
 * about an agent, the project's own data is kept, because entries eventually drop out of the lists
 * of recent ones.
 */
import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { OpsSnapshot, RecentDispatch, RecentWake } from "../../../common/board/opsSnapshot.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { reportedStateLabel } from "../../board/stateLabels.js";
import { isAfter, type Place } from "../../lanes/laneRecords.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";
import { isGivenAnew, projectTaskIds } from "../../lanes/projectOfTask.js";
import { crewReadyToBrief, projectCrew } from "../../project/crew.js";
import { readyLane } from "../../project/crewStatus.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { latestTaskOf } from "../../project/tasksOfProject.js";
import { isCleanReturn } from "../state/crewSummary.js";
import {
  type CrewRecords,
  type CrewReturn,
  recordsOfAgent,
  recordsOfTasks,
} from "./crewRecords.js";

/**
 * The project's agents, and others that were given its latest task elsewhere. One from which the
 * operator took the task gives its place to the agent that has it now.
 */
export function crewAfterMoves(project: ProjectRecord, ops: OpsSnapshot): readonly string[] {
  const crew = projectCrew(project);
  const taskId = latestTaskOf(project);
  const successorOf = (agentId: string) =>
    ops.formerAssignees.find(
      (move) => move.taskId === taskId && move.formerAgent === safeAgentSlug(agentId),
    )?.assignedAgent ?? agentId;
  const lanes = ops.laneAssignments.filter((lane) => lane.taskId === taskId);
  const given = new Set(lanes.map(({ agent }) => safeAgentSlug(agent)));
  const others = ops.agents.filter(({ id }) => given.has(safeAgentSlug(id)));
  return [...new Set([...crew.map(successorOf), ...others.map(({ id }) => id)])];
}

/** One entry for each agent that the board has data about. */
export function crewStatusFromBoard(
  project: ProjectRecord,
  ops: OpsSnapshot,
  /** The runs of this board. */
  runs: readonly RunRecord[] = [],
): CrewLaneStatus[] {
  const taskIds = projectTaskIds(project, ops);
  if (taskIds.size === 0) return crewReadyToBrief(project);
  const records = recordsOfTasks(ops, runs, taskIds);
  const crew = projectCrew(project);
  const agentIds = [...new Set([...crew, ...ops.agents.map(({ id }) => id)])];
  const latest = latestTaskOf(project);
  return crew.flatMap((agentId) => {
    // What the agent did before the operator gave it the task again says nothing about now.
    if (latest && isGivenAnew(ops, latest, agentId)) return [readyLane(agentId)];
    const stored = project.crewStatus?.find(({ id }) => id === agentId);
    const known = stored && withoutLostPlace(stored, ops);
    const capability = ops.agents.find(({ id }) => id === agentId)?.bridgeCapability;
    const lane = laneFrom(recordsOfAgent(records, agentId, agentIds), known, capability);
    return lane && !(known && tellsMore(known, lane)) ? [{ ...lane, id: agentId }] : [];
  });
}

type Lane = Omit<CrewLaneStatus, "id">;

/** What the agent has done since its last dispatch. */
function laneFrom(
  { dispatches, wakes, returns, liveRuns: [run] }: CrewRecords,
  known: Lane | undefined,
  capability: string | undefined,
): Lane | undefined {
  const dispatch = newest(dispatches);
  // Late events from an earlier task say nothing about the current one.
  const isOfRound = (place: number | undefined, taskId = "") =>
    !dispatch?.chainPosition ||
    !place ||
    (place > dispatch.chainPosition &&
      normalizeTaskId(taskId) === normalizeTaskId(dispatch.taskId));
  const round = returns.filter(({ chainPosition, taskId }) => isOfRound(chainPosition, taskId));
  const last = newest(round);
  const accepted = newest(round.filter(({ isWithheld }) => !isWithheld));
  // The agent works again, with the instructions that it had. The record has no place for that.
  if (run && last && run.startedAt > (last.ingestedAt ?? last.at)) {
    return { ...runningLane(run, dispatch), recordPosition: undefined };
  }
  if (accepted) return returnedLane(accepted);
  if (last) {
    // An agent returns its work in two places. The record accepts one of them, which may already
    // have dropped out of the lists.
    const isAnswered =
      known?.status === "returned" &&
      known.returnState !== NEEDS_OPERATOR &&
      isOfRound(known.recordPosition, known.taskId);
    if (isAnswered) return known;
    return returnedLane(last);
  }

  const wake = newest(wakes);
  const isWoken = wake && !(dispatch && isAfter(dispatch, wake));
  const start = isWoken
    ? { at: wake.at, taskId: wake.taskId ?? "" }
    : (dispatch ?? (run && { at: run.startedAt, taskId: run.taskId }));
  // If the agent was started from this page, the project already has more detailed data than the
  // board.
  if (known && start && isToldOf(known, start) && (known.status === "opened" || !run)) {
    return dispatch ? { ...sentLane(dispatch), ...definedOf(known) } : known;
  }
  if (isWoken) return wokenLane(wake, capability);
  if (run) return runningLane(run, dispatch);
  return dispatch && sentLane(dispatch);
}

/** Whether the project's data about a working agent belongs to this start. */
function isToldOf(
  { status, taskId, lastEventAt = "" }: Lane,
  start: { taskId: string; at: string },
): boolean {
  return (
    (status === "opened" || status === "sent") &&
    (!taskId || taskId === normalizeTaskId(start.taskId)) &&
    (!lastEventAt || lastEventAt >= start.at)
  );
}

function definedOf(lane: Lane): Lane {
  const told = Object.entries(lane).filter(([, value]) => value !== undefined);
  return { status: lane.status, ...Object.fromEntries(told) };
}

// Comparing ages

function newest<Entry extends Place>([first, ...others]: readonly Entry[]): Entry | undefined {
  return others.reduce((held, entry) => (held && isAfter(entry, held) ? entry : held), first);
}

function tellsMore(known: Lane, lane: Lane): boolean {
  const placeOf = ({ lastEventAt: at = "", recordPosition: chainPosition }: Lane) => ({
    at,
    chainPosition,
  });
  // Agents write their own times, so within one task they can't be compared.
  const isComparable =
    (known.recordPosition && lane.recordPosition) ||
    (known.taskId !== undefined && known.taskId !== lane.taskId);
  return Boolean(isComparable) && isAfter(placeOf(known), placeOf(lane));
}

/** If the record was started again, positions count from 1 again, and old ones must be dropped. */
function withoutLostPlace(lane: CrewLaneStatus, { chainHeadPosition = 0 }: OpsSnapshot) {
  const isLost = (lane.recordPosition ?? 0) > chainHeadPosition;
  return isLost ? { ...lane, recordPosition: undefined } : lane;
}

// Entries

function returnedLane(returned: CrewReturn): Lane {
  return {
    status: "returned",
    taskId: normalizeTaskId(returned.taskId),
    sourcePath: returned.report ?? returned.sourcePath,
    reportPath: returned.report,
    returnState: returned.state,
    returnVerdict: returned.verdict,
    returnNext: returned.next,
    lastEventAt: returned.at,
    recordPosition: returned.chainPosition,
    note: isCleanReturn({ returnState: returned.state })
      ? undefined
      : reportedStateLabel(returned.state),
  };
}

function sentLane(dispatch: RecentDispatch): Lane {
  const taskId = normalizeTaskId(dispatch.taskId);
  const { inboxPath, handoffPath } = dispatch;
  const sent: Lane = {
    status: "sent",
    taskId,
    sourcePath: dispatch.packetPath,
    lastEventAt: dispatch.at,
    recordPosition: dispatch.chainPosition,
  };
  // The operator passes the paths on, and these instructions aren't his.
  if (dispatch.isOthers) return { ...sent, note: `Somebody else gave ${taskId} to this agent.` };
  return {
    ...sent,
    ...{ handoffPath, inboxPath },
    note: `Task ${taskId}. Handoff written to ${inboxPath}. Waiting for bridge open or return signal.`,
  };
}

function runningLane(run: RunRecord, dispatch: RecentDispatch | undefined): Lane {
  const taskId = normalizeTaskId(run.taskId);
  return {
    ...(dispatch && sentLane(dispatch)),
    status: "opened",
    taskId,
    sourcePath: run.workspace ?? dispatch?.packetPath,
    lastEventAt: run.startedAt,
    note: `Task ${taskId}. Its supervised run was started. Waiting for a TAVRIN_SIGNAL return.`,
  };
}

function wokenLane(wake: RecentWake, capability: string | undefined): Lane {
  return {
    status: "opened",
    taskId: normalizeTaskId(wake.taskId ?? ""),
    handoffPath: wake.handoffPath,
    inboxPath: wake.inboxPath,
    sourcePath: wake.cwd,
    lastEventAt: wake.at,
    bridgeCapability: capability,
    note: wakeLaneNote(wake, capability),
  };
}

function wakeLaneNote({ cwd }: Pick<RecentWake, "cwd">, capability = "manual"): string {
  const where = cwd ? ` in ${cwd}` : "";
  switch (capability) {
    case "cli-return":
      return `CLI lane opened${where}. Watching for a TAVRIN_SIGNAL return.`;
    case "cli-or-clipboard":
      return `Claude lane opened${where}; prompt was copied for manual paste if Claude Code did not accept it. Waiting for a TAVRIN_SIGNAL return.`;
    case "open-only":
      return `Cursor lane opened${where}; packet prompt was copied and the inbox file was opened. Paste the prompt into Cursor Agent if it did not auto-fill, then return a TAVRIN_SIGNAL.`;
    default:
      return `Manual lane opened${where}. Paste or run the handoff, then return a TAVRIN_SIGNAL.`;
  }
}
