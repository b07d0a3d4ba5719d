import type { ChatMessage } from "./projectRecord.js";

/**
 * The lines over which a project's record feed is hashed. The order of their members is part of
 * each hash.
 */

export function chatChainLine(
  projectId: string,
  { id, role, body, label }: Pick<ChatMessage, "id" | "role" | "body"> & { label?: string },
): string {
  return JSON.stringify({ type: "chat", projectId, msgId: id, role, body, label });
}

export function eventChainLine(
  projectId: string,
  event: { id: string; kind: string; payload: unknown },
): string {
  const { id, kind, payload } = event;
  return JSON.stringify({ type: "event", projectId, eventId: id, kind, payload });
}

const CHAT_AGENTS: Readonly<Record<string, string>> = {
  codex: "codex",
  cursor: "cursor",
  claude: "claude",
  "claude-code": "claude-code",
  "claude code": "claude-code",
};

/** The agent that a message's label names. */
export function chatAgentId(label: string | undefined): string | undefined {
  const name = label?.toLowerCase() ?? "";
  return Object.hasOwn(CHAT_AGENTS, name) ? CHAT_AGENTS[name] : undefined;
}

export function minutesAfter(date: Date, minutes: number): string {
  return new Date(date.getTime() + minutes * 60_000).toISOString();
}
