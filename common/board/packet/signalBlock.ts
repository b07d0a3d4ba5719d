import { escapeSignalValue } from "../signalText.js";

/** The line that marks a block, and the heading above the blocks that the console writes. */
export const SIGNAL_MARKER = "TAVRIN_SIGNAL";

export interface SignalFields {
  taskId: string;
  /** The State that the act leaves, or a word that names the fact about a lane. */
  state: string;
  verdict?: string;
  agent?: string;
  /** The dispatch that the block opens, or the reassignment. */
  dispatchId?: string;
  owner?: string;
  reviewer?: string;
  action?: string;
  /** The path of a report that the agent wrote. */
  report?: string;
  next?: string;
  workspace?: string;
  tests?: string;
  policy?: string;
  /** The agent's own list of what it changed, and what git saw of it. */
  filesChanged?: string;
  scope?: string;
  lane?: string;
  level?: string;
  reason?: string;
  /** Of the act's record on the chain. */
  position?: number;
  commandId?: string;
  requestId?: string;
  /** ISO-8601 in UTC. Default: now. */
  at?: string;
}

/**
 * The block that an act leaves in its packet; it ends without a line feed. The order of the keys
 * is part of the format.
 */
export function signalBlock(fields: SignalFields): string {
  return [
    `## ${SIGNAL_MARKER}`,
    "",
    "```text",
    `${SIGNAL_MARKER}:`,
    `task=${fields.taskId}`,
    ...line("agent", fields.agent),
    ...line("dispatch_id", fields.dispatchId),
    `state=${fields.state}`,
    ...line("owner", fields.owner),
    ...line("reviewer", fields.reviewer),
    ...line("action", fields.action),
    `verdict=${escapeSignalValue(fields.verdict)}`,
    ...line("report", fields.report),
    ...line("next", fields.next),
    ...line("workspace", fields.workspace),
    ...line("tests", fields.tests),
    ...line("policy", fields.policy),
    ...line("files_changed", fields.filesChanged),
    ...line("scope", fields.scope),
    ...line("lane", fields.lane),
    ...line("level", fields.level),
    ...line("reason", fields.reason),
    ...(fields.position === undefined ? [] : [`position=${fields.position}`]),
    ...line("command_id", fields.commandId),
    ...line("request_id", fields.requestId),
    `at=${fields.at || new Date().toISOString()}`,
    "```",
  ].join("\n");
}

function line(key: string, value: string | undefined): string[] {
  return value ? [`${key}=${escapeSignalValue(value)}`] : [];
}

/** Text of a packet that must never be read as a signal block, whatever its author wrote into it. */
export function withoutSignalMarkers(text: string): string {
  return text.replace(MARKERS, (marker) => marker.replace("_", " "));
}

/** Where one begins a block: in a heading, or before a colon. */
const MARKERS = new RegExp(`^##+\\s*${SIGNAL_MARKER}|${SIGNAL_MARKER}(?=:)`, "gim");
