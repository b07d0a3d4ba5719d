/*
 * Restores the saved lane of each agent in a project, merges newer lane reports into them and
 * derives the project's visible progress from the result. Stored data first passes restoreLanes,
 * which checks its shape, and restoreCrewStatus, which fits the lanes to the agent list.
 * withCrewUpdates then builds a new project record without changing the old one. The state, the
 * dashboard and the cost label follow from the merged lanes, so these have to be complete first.
 */
import { isText, objectsIn } from "../../common/lib/json.js";
import { isNumber, objectOf, optional } from "../../common/lib/typeChecks.js";
import { isValidAgentId } from "../agents/agentNames.js";
import { hasCrewEvidence } from "./crew.js";
import {
  CREW_LANE_STATUSES,
  type CrewLaneStatus,
  type DashboardItem,
  type ProjectRecord,
} from "./projectRecord.js";
import { taskPanelCopy } from "./taskPanelCopy.js";

/** The progress of each of a project's agents, called its lane. */

export const CREW_READY_ITEM = "Crew ready for plan review, build, or audit launch";
/**
 * Takes the place of CREW_READY_ITEM on the same dashboard entry once there is crew evidence.
 */
const HANDED_OFF_ITEM = "Local agent handoffs written";
/** Only earlier versions created this entry. */
const RETURNS_ITEM = "Returns, decisions, and proof records update";

function isLaneStatus(value: unknown): value is CrewLaneStatus["status"] {
  return CREW_LANE_STATUSES.some((status) => status === value);
}

/**
 * Also passed straight to map when a project is created, so a second parameter here would receive
 * the array index.
 */
export function readyLane(agentId: string): CrewLaneStatus {
  return { id: agentId, status: "ready-to-brief" };
}

const isLane = objectOf<CrewLaneStatus>({
  id: isText,
  status: isLaneStatus,
  bridgeCapability: optional(isText),
  taskId: optional(isText),
  handoffPath: optional(isText),
  inboxPath: optional(isText),
  sourcePath: optional(isText),
  reportPath: optional(isText),
  lastEventAt: optional(isText),
  recordPosition: optional(isNumber),
  note: optional(isText),
  returnState: optional(isText),
  returnVerdict: optional(isText),
  returnNext: optional(isText),
});

/** Validates stored lanes. One with an unknown status starts from the beginning. */
export function restoreLanes(stored: unknown): CrewLaneStatus[] | undefined {
  if (!Array.isArray(stored)) return undefined;
  // The status is repaired before isLane runs, because isLane would otherwise drop the whole lane.
  // A lane that fails on another field, such as a missing id, is still dropped.
  const lanes: unknown[] = objectsIn(stored).map((lane) =>
    isLaneStatus(lane.status) ? lane : { ...lane, status: "ready-to-brief" },
  );
  return lanes.filter(isLane);
}

/** Matches the stored lanes with the project's current agents. */
export function restoreCrewStatus({
  agents,
  crewStatus,
}: Pick<ProjectRecord, "agents" | "crewStatus">): readonly CrewLaneStatus[] | undefined {
  const ids = agents?.filter(isValidAgentId) ?? [];
  // Without a valid agent id there is nothing to match against, so the stored lanes are returned
  // as they are, even if undefined.
  if (ids.length === 0) return crewStatus;
  return ids.map((id) => crewStatus?.find((lane) => lane.id === id) ?? readyLane(id));
}

/** Returns the project with updated lanes. */
export function withCrewUpdates(
  project: ProjectRecord,
  updates: readonly CrewLaneStatus[],
): ProjectRecord {
  const lanes = new Map((restoreCrewStatus(project) ?? []).map((lane) => [lane.id, lane]));
  // Updates apply in order, and a second one for the same agent builds on the result of the first.
  for (const update of updates) {
    if (isValidAgentId(update.id) && isLaneStatus(update.status)) {
      lanes.set(update.id, withUpdate(lanes.get(update.id), update));
    }
  }
  // The project's agent list decides which lanes remain and in which order, so an update for an
  // agent outside that list is dropped here.
  const crewStatus = (project.agents ?? [...lanes.keys()])
    .filter(isValidAgentId)
    .map((id) => lanes.get(id) ?? readyLane(id));
  const handedOff = hasCrewEvidence({ crewStatus });
  // The state only moves forward to "working". Without evidence it stays what it was.
  return {
    ...project,
    crewStatus,
    state: handedOff ? "working" : project.state,
    dashboard: project.dashboard.map((item) => dashboardItem(item, handedOff)),
    cost: {
      label: handedOff
        ? "Local handoffs written · waiting for return signals"
        : taskPanelCopy.savedAgentsReady,
    },
  };
}

function withUpdate(stored: CrewLaneStatus | undefined, update: CrewLaneStatus): CrewLaneStatus {
  // A missing task id on either side counts as the same task. With "t1" stored, an update for "t2"
  // inherits nothing, while an update without a task id keeps "t1" and its paths.
  const isSameTask = !update.taskId || !stored?.taskId || update.taskId === stored.taskId;
  const lane = isSameTask && update.status !== "ready-to-brief" ? stored : undefined;
  return {
    id: update.id,
    status: update.status,
    bridgeCapability: update.bridgeCapability ?? lane?.bridgeCapability,
    taskId: update.taskId ?? lane?.taskId,
    handoffPath: update.handoffPath ?? lane?.handoffPath,
    inboxPath: update.inboxPath ?? lane?.inboxPath,
    sourcePath: update.sourcePath ?? lane?.sourcePath,
    // These aren't taken from the old lane: after a new dispatch, what an earlier return said no
    // longer applies.
    reportPath: update.reportPath,
    lastEventAt: update.lastEventAt,
    recordPosition: update.recordPosition,
    note: update.note,
    returnState: update.returnState,
    returnVerdict: update.returnVerdict,
    returnNext: update.returnNext,
  };
}

/**
 * Entries are recognised by their label. Once the ready entry has been relabelled, later calls no
 * longer match it and leave it done.
 */
function dashboardItem(item: DashboardItem, handedOff: boolean): DashboardItem {
  if (item.label === CREW_READY_ITEM) {
    const label = handedOff ? HANDED_OFF_ITEM : item.label;
    return { ...item, done: handedOff, active: !handedOff, label };
  }
  return item.label === RETURNS_ITEM ? { ...item, active: handedOff } : item;
}
