import { withoutOwnAgentId } from "../../common/agents/agents.js";
import { agentDisplayName, isBuiltInAgentId, isValidAgentId } from "../agents/agentNames.js";
import { missionTargets } from "./missionEvents.js";
import type { CrewLaneStatus, ProjectRecord } from "./projectRecord.js";

/** The agents of a project, and texts about them. */

type Project = Pick<ProjectRecord, "agents" | "crewStatus">;

/** A custom agent is part of the crew only while it is on the board. */
export function projectCrew(
  project: Pick<Project, "agents">,
  registryIds?: readonly string[],
): string[] {
  return missionTargets(project).filter(
    (id) =>
      isValidAgentId(id) &&
      (isBuiltInAgentId(id) || registryIds === undefined || registryIds.includes(id)),
  );
}

/** The first agent does the work, and all others review it. */
export function reviewerText(crew: readonly string[]): string {
  return (
    crew
      .slice(1)
      .map((id) => agentDisplayName(id))
      .join(", ") || "operator"
  );
}

export function supervisedRunStartedNote(agentId: string, prefix: string, runId: string): string {
  return `${prefix}Handoff written and ${agentDisplayName(agentId)} supervised run started (${withoutOwnAgentId(runId)}). Watching stdout and the packet for a TAVRIN_SIGNAL return.`;
}

const EVIDENCE_STATUSES: ReadonlySet<CrewLaneStatus["status"]> = new Set<CrewLaneStatus["status"]>([
  "sent",
  "opened",
  "returned",
  "stale",
  "not-configured",
]);

/** True if any agent has received work. */
export function hasCrewEvidence({ crewStatus = [] }: Pick<Project, "crewStatus">): boolean {
  return crewStatus.some(({ status }) => EVIDENCE_STATUSES.has(status));
}

/** The crew's state for a project that nothing on the board belongs to any more. */
export function crewReadyToBrief(project: Project): CrewLaneStatus[] {
  if (!hasCrewEvidence(project)) return [];
  return projectCrew(project).map((id) => ({
    id,
    status: "ready-to-brief",
    note: "No task-matched board evidence is active for this task yet. Start local agents or wait for a matching TAVRIN_SIGNAL return.",
  }));
}
