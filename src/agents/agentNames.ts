import {
  agentPrograms,
  builtInPrograms,
  isKnownAgent,
  type KnownAgent,
  programNamedIn,
} from "../../common/agents/agentPrograms.js";
import type { AgentProfile } from "../../common/agents/agents.js";
import { profileForAgent } from "../../common/agents/agentVendors.js";

/** What agents are called on the page, and how an id is read. */

type Named = Pick<AgentProfile, "id" | "name">;

/** Lists of thousands of tasks ask for the same few names. */
const foundNames = new WeakMap<readonly Named[], Map<string, string>>();

/** What an agent is called on this board: by the board's list, or else as it was written. */
export function nameOnBoard(written: string, agents: readonly Named[] | null | undefined): string {
  if (!agents) return written;
  const known = foundNames.get(agents) ?? new Map<string, string>();
  foundNames.set(agents, known);
  const name = known.get(written) ?? (profileForAgent(written, agents)?.name.trim() || written);
  known.set(written, name);
  return name;
}

/** The open board's list: many texts are written by rules that don't know the board. */
let openBoardAgents: readonly Named[] = [];

export function knowBoardAgents(agents: readonly Named[]): void {
  openBoardAgents = agents;
}

/** The same on the open board, for words that are written once. Views use `useAgentNames`. */
export function nameOnOpenBoard(written: string): string {
  return nameOnBoard(written, openBoardAgents);
}

/** Paths, branches and runs are named by agents' ids. Those of the operator's own say nothing to him. */
export function withoutOwnAgentId(name: string): string {
  return name.replace(/custom-[0-9a-f-]{36}/, "…");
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
