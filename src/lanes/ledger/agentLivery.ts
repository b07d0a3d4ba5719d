import { KNOWN_AGENTS } from "../../../common/agents/agentPrograms.js";
import type { AgentLivery } from "./ledgerRow.js";

/** Maps a part of an agent's name to its colours. The first match is used. */
const LIVERIES: readonly (readonly [part: string, key: AgentLivery["key"]])[] = [
  ...KNOWN_AGENTS.map((id) => [id, id] as const),
  ["windsurf", "cursor"],
  ["sol", "sol"],
];

export function agentLivery(text: string): AgentLivery {
  const name = text.trim();
  if (!name) return { key: "none", name: "Unassigned" };
  const lower = name.toLowerCase();
  return {
    key: LIVERIES.find(([part]) => lower.includes(part))?.[1] ?? "none",
    name: name.charAt(0).toUpperCase() + name.slice(1),
  };
}
