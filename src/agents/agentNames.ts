import {
  agentPrograms,
  builtInPrograms,
  isKnownAgent,
  type KnownAgent,
  programNamedIn,
} from "../../common/agents/agentPrograms.js";

/** What agents are called on the page, and how an id is read. */

const AGENT_ID = /^[a-z0-9][a-z0-9-]{0,47}$/;

export function isValidAgentId(value: unknown): value is string {
  return typeof value === "string" && AGENT_ID.test(value);
}

export const builtInAgentIds = [...builtInPrograms, "copilot"] as const;
export type BuiltInAgentId = (typeof builtInAgentIds)[number];

export function isBuiltInAgentId(id: string): id is BuiltInAgentId {
  return builtInAgentIds.some((builtIn) => builtIn === id);
}

export function agentDisplayName(id: string, label?: string): string {
  if (!isBuiltInAgentId(id)) return label?.trim() || id;
  return id === "copilot" ? "Copilot" : agentPrograms[id].shortName;
}

export function agentKindOf(agent: { id: string; kind?: string }): KnownAgent | "custom" {
  const declared = agent.kind?.trim().toLowerCase() ?? "";
  return isKnownAgent(declared) ? declared : (programNamedIn(agent.id) ?? "custom");
}
