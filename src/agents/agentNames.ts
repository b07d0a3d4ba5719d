import { type BuiltInAgentKind, isBuiltInAgentKind } from "../../common/agents/agents.js";

/** What agents are called on the page, and how an id is read. */

const AGENT_ID = /^[a-z0-9][a-z0-9-]{0,47}$/;

export function isValidAgentId(value: unknown): value is string {
  return typeof value === "string" && AGENT_ID.test(value);
}

const BUILT_IN_NAMES = {
  claude: "Claude",
  codex: "Codex",
  cursor: "Cursor",
  copilot: "Copilot",
} as const;

export type BuiltInAgentId = keyof typeof BUILT_IN_NAMES;

export function isBuiltInAgentId(id: string): id is BuiltInAgentId {
  return Object.hasOwn(BUILT_IN_NAMES, id);
}

export function agentDisplayName(id: string, label?: string): string {
  return isBuiltInAgentId(id) ? BUILT_IN_NAMES[id] : label?.trim() || id;
}

/** The first one that an id contains names its kind. */
const KINDS_IN_IDS = ["claude", "codex", "cursor", "kimi"] as const;

export function agentKindOf(agent: { id: string; kind?: string }): BuiltInAgentKind | "custom" {
  const declared = agent.kind?.trim().toLowerCase() ?? "";
  if (isBuiltInAgentKind(declared)) return declared;
  const id = agent.id.toLowerCase();
  return KINDS_IN_IDS.find((kind) => id.includes(kind)) ?? "custom";
}
