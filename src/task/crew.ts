import {
  agentDisplayName,
  isBuiltInAgentId,
  isValidAgentId,
  withoutOwnAgentId,
} from "../agents/agentNames.js";
import type { CrewLaneStatus, ProjectRecord } from "./project/projectRecord.js";

/** The agents of a project, and what is said about each. */

type Project = Pick<ProjectRecord, "agents" | "crewStatus">;

const DEFAULT_CREW = ["claude", "codex", "cursor"] as const;

/** An agent of the board's own stays only while the board knows it. */
export function projectCrew(
  { agents }: Pick<Project, "agents">,
  registryIds?: readonly string[],
): string[] {
  return (agents?.length ? agents : DEFAULT_CREW).filter(
    (id) =>
      isValidAgentId(id) &&
      (isBuiltInAgentId(id) || registryIds === undefined || registryIds.includes(id)),
  );
}

/** Everybody after the first one reviews. */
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

/** Some lane was handed off. */
export function hasCrewEvidence({ crewStatus = [] }: Pick<Project, "crewStatus">): boolean {
  return crewStatus.some(({ status }) => EVIDENCE_STATUSES.has(status));
}

/** For a project to which nothing on the board belongs any more. */
export function crewReadyToBrief(project: Project): CrewLaneStatus[] {
  if (!hasCrewEvidence(project)) return [];
  return projectCrew(project).map((id) => ({
    id,
    status: "ready-to-brief",
    note: "No task-matched board evidence is active for this task yet. Start local agents or wait for a matching TAVRIN_SIGNAL return.",
  }));
}
