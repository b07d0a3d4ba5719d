const CHAT_AGENTS: Readonly<Record<string, string>> = {
  codex: "codex",
  cursor: "cursor",
  claude: "claude",
  "claude-code": "claude-code",
  "claude code": "claude-code",
};

/** The agent that a label names. */
export function chatAgentId(label: string): string | undefined {
  const name = label.toLowerCase();
  return Object.hasOwn(CHAT_AGENTS, name) ? CHAT_AGENTS[name] : undefined;
}
