import {
  agentPrograms,
  builtInPrograms,
  isKnownAgent,
  type KnownAgent,
  programNamedIn,
} from "../../common/agents/agentPrograms.js";
import type { AgentProfile } from "../../common/agents/agents.js";
import { profileForAgent } from "../../common/agents/agentVendors.js";

/** The names of agents on the page, and how to interpret their ids. */

type Named = Pick<AgentProfile, "id" | "name">;

/** Caches results, because lists of thousands of tasks need the same few names. */
const foundNames = new WeakMap<readonly Named[], Map<string, string>>();

/** The agent's name in the board's list, or the text as written. */
export function nameOnBoard(written: string, agents: readonly Named[] | null | undefined): string {
  if (!agents) return written;
  const known = foundNames.get(agents) ?? new Map<string, string>();
  foundNames.set(agents, known);
  const name = known.get(written) ?? (profileForAgent(written, agents)?.name.trim() || written);
  known.set(written, name);
  return name;
}

/** The list of the open board, for functions that don't know the board. */
let openBoardAgents: readonly Named[] = [];

export function knowBoardAgents(agents: readonly Named[]): void {
  openBoardAgents = agents;
}

/**
 * The same for the open board, for texts that aren't updated later. Components use `useAgentNames`.
 */
export function nameOnOpenBoard(written: string): string {
  return nameOnBoard(written, openBoardAgents);
}

const AGENT_ID = /^[a-z0-9][a-z0-9-]{0,47}$/;

export function isValidAgentId(value: unknown): value is string {
  return typeof value === "string" && AGENT_ID.test(value);
}

export const builtInAgentIds = [...builtInPrograms, "copilot"] as const;
type BuiltInAgentId = (typeof builtInAgentIds)[number];

export function isBuiltInAgentId(id: string): id is BuiltInAgentId {
  return builtInAgentIds.some((builtIn) => builtIn === id);
}

export function agentDisplayName(id: string, label?: string): string {
  if (!isBuiltInAgentId(id)) return label?.trim() || nameOnOpenBoard(id);
  return id === "copilot" ? "Copilot" : agentPrograms[id].shortName;
}

export function agentKindOf(agent: { id: string; kind?: string }): KnownAgent | "custom" {
  const declared = agent.kind?.trim().toLowerCase() ?? "";
  return isKnownAgent(declared) ? declared : (programNamedIn(agent.id) ?? "custom");
}
