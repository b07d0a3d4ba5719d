import type { AgentProfile } from "../../common/agents/agents.js";
import { slugOf } from "../../common/board/signalText.js";

/** Whom a packet's owner stands for. */
export interface Assignee {
  agentId: string;
  /** The owner as written. */
  label: string;
  /** Nobody is named. */
  isDefault?: true;
}

const DEFAULT: Assignee = { agentId: "claude", label: "claude", isDefault: true };

export function assigneeToAgent(
  owner: string | null | undefined,
  agents: readonly Pick<AgentProfile, "id" | "name">[],
): Assignee {
  const label = owner?.trim() ?? "";
  const slug = ownerSlug(label);
  if (slug === "" || label === "Unassigned") return DEFAULT;
  const [match, another] = new Set(
    agents.filter(({ id, name }) => id === slug || ownerSlug(name) === slug).map(({ id }) => id),
  );
  return { agentId: match && !another ? match : slug, label };
}

function ownerSlug(owner: string): string {
  return slugOf(owner, 48);
}

/** A name as people type it into a search. */
export function dashSlug(name: string): string {
  return name.trim().toLowerCase().replace(/\s+/g, "-");
}

/**
 * Whether a name on the record means this agent. A longer one counts ("Codex CLI"), unless another
 * agent is meant by more of it.
 */
export function namesAgent(name: string, agentId: string, agentIds: readonly string[]): boolean {
  const slug = dashSlug(name);
  const named = agentIds.filter((id) => slug.includes(id));
  return slug.includes(agentId) && named.every((id) => id.length <= agentId.length);
}
