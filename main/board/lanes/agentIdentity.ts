import type { AgentEntry } from "../../../common/agents/agents.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { agentRegistryPathOf, readAgentRegistryFile } from "../../agents/agentRegistry.js";

/**
 * Finds an agent's id in the board's agent list, by the id itself or by the agent's name. Two names
 * for one configured agent give the same id, so that they share a lane.
 */
export async function resolveStableAgentId(
  boardFolderPath: string,
  displayAgent: string,
  explicitAgentId?: string,
): Promise<string> {
  const id = explicitAgentId === undefined ? undefined : stable(singleLine(explicitAgentId));
  const agents = await readAgentRegistryFile(agentRegistryPathOf(boardFolderPath), boardFolderPath);
  return stableAgentIdIn(agents, displayAgent, id);
}

/**
 * Shortening a very long name can leave a hyphen at its end. Records with such an id would be
 * invalid, so it is refused.
 */
function stable(id: string): string {
  if (id !== "" && id === safeAgentSlug(id)) return id;
  throw new Error(`agentId must be the stable lowercase configured id; got ${id}.`);
}

type Identity = Pick<AgentEntry, "id" | "name">;

export function stableAgentIdIn(
  agents: readonly Identity[],
  displayAgent: string,
  explicitAgentId?: string,
): string {
  refuseAmbiguity(agents);
  if (explicitAgentId !== undefined) {
    if (agents.some(({ id }) => id === explicitAgentId)) return explicitAgentId;
    throw new Error(`agentId ${explicitAgentId} is not present in the configured board registry.`);
  }
  if (singleLine(displayAgent) === "") throw new Error("Agent display label must not be empty.");
  const slug = safeAgentSlug(singleLine(displayAgent));
  const [named, another] = agents.filter(
    ({ id, name }) => id === slug || safeAgentSlug(name) === slug,
  );
  if (named && !another) return stable(named.id);
  throw new Error(
    `Agent ${displayAgent} does not resolve to exactly one configured board identity.`,
  );
}

function refuseAmbiguity(agents: readonly Identity[]): void {
  const firstWith = (clash: (agent: Identity, other: Identity) => boolean) =>
    agents.find((agent) => agents.some((other) => other !== agent && clash(agent, other)));

  const sameId = firstWith((agent, other) => agent.id === other.id);
  if (sameId) throw ambiguous(`duplicate id ${sameId.id}`);
  const sameName = firstWith(
    (agent, other) => safeAgentSlug(agent.name) === safeAgentSlug(other.name),
  );
  if (sameName) throw ambiguous(`duplicate display-name slug ${safeAgentSlug(sameName.name)}`);
  const crossed = firstWith((agent, other) => agent.id === safeAgentSlug(other.name));
  if (crossed) {
    throw ambiguous(`id ${crossed.id} collides with another agent's display-name slug`);
  }
}

function ambiguous(what: string): Error {
  return new Error(`Configured agent registry is ambiguous: ${what}.`);
}
