import { agentDisplayName } from "../../agents/agentNames.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";

/** Summarizes the progress of all agents of a project. */

type Project = Pick<ProjectRecord, "agents" | "crewStatus">;

/** One entry for each agent, even before any of them received work. */
export function crewEntriesOf({
  agents = [],
  crewStatus = [],
}: Project): readonly CrewLaneStatus[] {
  if (crewStatus.length > 0) return crewStatus;
  return agents.map((id) => ({ id, status: "ready-to-brief" }));
}

interface ReturnCounts {
  returned: number;
  /** Returns of work that isn't finished. */
  blockedReturns: number;
  cleanReturned: number;
}

export interface CrewSummary extends ReturnCounts {
  crew: readonly CrewLaneStatus[];
  selected: number;
  sent: number;
  opened: number;
  hasAnyReturn: boolean;
  hasBlockedReturns: boolean;
  /** All selected agents returned finished work. */
  hasAllReturns: boolean;
}

export function crewStatusSummary(project: Project): CrewSummary {
  const crew = crewEntriesOf(project);
  const count = (...statuses: CrewLaneStatus["status"][]) =>
    crew.filter(({ status }) => statuses.includes(status)).length;
  const returns = countReturns(crew);
  return {
    crew,
    selected: crew.length,
    sent: count("sent", "opened", "returned"),
    opened: count("opened", "returned"),
    ...returns,
    hasAnyReturn: returns.returned > 0,
    hasBlockedReturns: returns.blockedReturns > 0,
    hasAllReturns: crew.length > 0 && returns.cleanReturned === crew.length,
  };
}

export function countReturns(crew: readonly CrewLaneStatus[]): ReturnCounts {
  const returned = crew.filter(({ status }) => status === "returned").length;
  const blockedReturns = crew.filter(isBlockedReturn).length;
  return { returned, blockedReturns, cleanReturned: returned - blockedReturns };
}

const CLEAN_STATES: ReadonlySet<string> = new Set([
  "",
  "AUDITED",
  "AUDITED_MERGEABLE",
  "MERGED",
  "DONE",
  "REVIEW_READY",
  "RETURNED",
]);

export function isCleanReturn({ returnState = "" }: Pick<CrewLaneStatus, "returnState">): boolean {
  return CLEAN_STATES.has(returnState.toUpperCase().replace(/[-\s]/g, "_"));
}

export function isBlockedReturn(entry: CrewLaneStatus): boolean {
  return entry.status === "returned" && !isCleanReturn(entry);
}

const LAUNCHED: ReadonlySet<CrewLaneStatus["status"]> = new Set<CrewLaneStatus["status"]>([
  "sent",
  "opened",
  "returned",
  "stale",
]);

export function hasLaunchedCrew({ crewStatus = [] }: Pick<Project, "crewStatus">): boolean {
  return crewStatus.some(({ status }) => LAUNCHED.has(status));
}

export function hasAnyReturnedCrew({ crewStatus = [] }: Pick<Project, "crewStatus">): boolean {
  return crewStatus.some(({ status }) => status === "returned");
}

/** True if some agents have the task but none was started from here. */
export function isCrewIdle(crew: readonly CrewLaneStatus[]): boolean {
  const out = crewOut(crew);
  return out.length > 0 && out.every(({ status }) => status === "sent");
}

/**
 * Agents that have the task and haven't returned it. Agents that never received it aren't expected
 * to.
 */
export function crewOut(crew: readonly CrewLaneStatus[]): CrewLaneStatus[] {
  return crew.filter(({ status }) => LAUNCHED.has(status) && status !== "returned");
}

/** Names the agents that never received the task. Empty if all have it. */
export function notSentText(crew: readonly CrewLaneStatus[]): string {
  const left = crew.filter(({ status }) => !LAUNCHED.has(status));
  if (left.length === 0) return "";
  return left.length === crew.length
    ? "No agent has this task yet."
    : `Not sent to ${crewNames(left)} yet.`;
}

export function crewInFlight(crew: readonly CrewLaneStatus[]): CrewLaneStatus[] {
  return crew.filter(({ status }) => status === "opened" || status === "sent");
}

export function crewNames(crew: readonly CrewLaneStatus[]): string {
  return crew.map(({ id }) => agentDisplayName(id)).join(", ");
}
