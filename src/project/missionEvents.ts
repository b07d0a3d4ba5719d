/*
 * Builds mission events as plain objects, without writing them anywhere. The ids are derived from
 * the project id and a sequence number supplied by the caller, so the same input gives the same
 * ids, and only the default time varies between calls.
 */
import {
  type BroadcastEvent,
  initOfMission,
  type MissionInitEvent,
  type OperatorActionEvent,
} from "../../common/authority/missions.js";
import { slugOfText } from "../../common/lib/signalText.js";
import type { ProjectRecord } from "./projectRecord.js";

/** Creates the events that a project writes to its log on the board. */

type Project = Pick<ProjectRecord, "id" | "missionId" | "title" | "taskId" | "agents">;

const DEFAULT_TARGETS = ["claude", "codex", "cursor"] as const;

export function missionIdOf(project: Pick<Project, "id" | "missionId">): string {
  // An empty missionId also falls back to the derived id, which || covers and ?? would not.
  return project.missionId || `mission-${cleanedId(project)}`;
}

/** The agents that a project names, or those of a project that names none. */
export function missionTargets({ agents }: Pick<Project, "agents">): readonly string[] {
  // An empty list counts as naming no agents.
  return agents?.length ? agents : DEFAULT_TARGETS;
}

export function missionInitEvent(project: Project, at = now()): MissionInitEvent {
  return initOfMission(project, missionIdOf(project), at);
}

export function missionBroadcastEvent(broadcast: {
  project: Project;
  text: string;
  /** The number of the message in the project's thread, starting at 1. */
  sequence: number;
  at?: string;
}): BroadcastEvent {
  const { project, text, sequence, at = now() } = broadcast;
  // Used for the event and inside the bundle's hash text, so the two stay in step.
  const transmissionId = transmissionIdOf(project, sequence);
  // The hash is a readable label built from ids, not a digest of the content, and isPlaceholder
  // marks the bundle accordingly. recordCount is at least 1, even for sequence 0.
  return {
    type: "broadcast",
    missionId: missionIdOf(project),
    transmissionId,
    text,
    targets: missionTargets(project),
    bundle: {
      hash: `project-shell-${project.id}-${transmissionId}`,
      recordCount: Math.max(sequence, 1),
      scope: project.id,
      isPlaceholder: true,
    },
    dispatchedAt: at,
    from: "operator",
  };
}

export function operatorActionEvent(action: {
  project: Project;
  label: string;
  /**
   * Counted separately from the transmissions: action 6 may belong to transmission 2. It also
   * keeps the ids of two actions with the same label apart.
   */
  actionSequence: number;
  transmissionSequence: number;
  at?: string;
}): OperatorActionEvent {
  const { project, label, actionSequence, transmissionSequence, at = now() } = action;
  // A label that leaves nothing for the slug, such as "…!", would otherwise end the id with a bare
  // hyphen.
  const slug = slugOfText(label, 36) || "action";
  return {
    type: "operator_action",
    missionId: missionIdOf(project),
    transmissionId: transmissionIdOf(project, transmissionSequence),
    actionId: `act-${cleanedId(project)}-${actionSequence}-${slug}`,
    label,
    actor: "operator",
    at,
  };
}

function transmissionIdOf(project: Pick<Project, "id">, sequence: number): string {
  return `tx-${cleanedId(project)}-${sequence}`;
}

/** Names of logs may only contain letters, digits, `_` and `-`. */
function cleanedId({ id }: Pick<Project, "id">): string {
  // Removes one leading "p-" first, then deletes other characters without a substitute:
  // "p-lq2x-ab12" becomes "lq2x-ab12", and "p-a.b" becomes "ab".
  return id.replace(/^p-/, "").replace(/[^A-Za-z0-9_-]/g, "");
}

function now(): string {
  return new Date().toISOString();
}
