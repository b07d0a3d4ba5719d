import type { KnownAgent } from "../../common/agents/agents.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";

/** The agents that are found on a machine by themselves, in the order in which they are offered. */
export const knownAgentList: readonly { id: KnownAgent; label: string }[] = [
  { id: "claude", label: "Claude Code" },
  { id: "codex", label: "Codex" },
  { id: "cursor", label: "Cursor" },
  { id: "kimi", label: "Kimi" },
];

export const autoFoundSentence = `${joinWithAnd(knownAgentList.map(({ label }) => label))} are found automatically`;
