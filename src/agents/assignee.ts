import type { AgentProfile } from "../../common/agents/agents.js";
import { slugOfText } from "../../common/lib/signalText.js";
import { nameOnBoard } from "./agentNames.js";

/** The agent to which a packet's owner refers. */
interface Assignee {
  agentId: string;
  /** The agent's name on the board. */
  label: string;
  /** The packet names no owner. */
  isDefault?: true;
}

const DEFAULT_AGENT = "claude";

export function assigneeToAgent(
  owner: string | null | undefined,
  agents: readonly Pick<AgentProfile, "id" | "name">[],
): Assignee {
  const written = owner?.trim() ?? "";
  const slug = ownerSlug(written);
  if (slug === "" || written === "Unassigned") {
    const label = nameOnBoard(DEFAULT_AGENT, agents);
    return { agentId: DEFAULT_AGENT, label, isDefault: true };
  }
  const [match, another] = new Set(
    agents.filter(({ id, name }) => id === slug || ownerSlug(name) === slug).map(({ id }) => id),
  );
  return match && !another
    ? { agentId: match, label: nameOnBoard(match, agents) }
    : { agentId: slug, label: written };
}

function ownerSlug(owner: string): string {
  return slugOfText(owner, 48);
}

/** A name in lower case with hyphens, as people type it into a search. */
export function dashSlug(name: string): string {
  return name.trim().toLowerCase().replace(/\s+/g, "-");
}

/**
 * Whether a name on the record refers to this agent. Longer names such as "Codex CLI" match too,
 * unless they match another agent's longer id.
 */
export function namesAgent(name: string, agentId: string, agentIds: readonly string[]): boolean {
  const slug = dashSlug(name);
  const named = agentIds.filter((id) => slug.includes(id));
  return slug.includes(agentId) && named.every((id) => id.length <= agentId.length);
}
