import { escapeSignalValue } from "../../lib/signalText.js";

/** The word that marks a signal block. The console also writes it as a heading above its blocks. */
export const SIGNAL_MARKER = "TAVRIN_SIGNAL";

export interface SignalFields {
  taskId: string;
  /** The State after the action, or a word for what happened to the lane. */
  state: string;
  verdict?: string;
  agent?: string;
  /** The dispatch or reassignment that the block reports. */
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
  /** The files that the agent says it changed. */
  filesChanged?: string;
  lane?: string;
  level?: string;
  reason?: string;
  /** The chain position of the action's record. */
  position?: number;
  commandId?: string;
  requestId?: string;
  /** The State in which a task that was parked or blocked goes on. */
  resumes?: string;
  /** ISO-8601 in UTC. Default: now. */
  at?: string;
}

/**
 * The signal block that an action adds to its packet, without a final line feed. The order of the
 * keys is part of the format.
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
    ...line("lane", fields.lane),
    ...line("level", fields.level),
    ...line("reason", fields.reason),
    ...(fields.position === undefined ? [] : [`position=${fields.position}`]),
    ...line("command_id", fields.commandId),
    ...line("request_id", fields.requestId),
    ...line("resumes", fields.resumes),
    `at=${fields.at || new Date().toISOString()}`,
    "```",
  ].join("\n");
}

function line(key: string, value: string | undefined): string[] {
  return value ? [`${key}=${escapeSignalValue(value)}`] : [];
}

/** Changes text that goes into a packet so that it can't be read as a signal block. */
export function withoutSignalMarkers(text: string): string {
  return text.replace(MARKERS, (marker) => marker.replace("_", " "));
}

/** The marker where it begins a block: in a heading, or before a colon. */
const MARKERS = new RegExp(`^##+\\s*${SIGNAL_MARKER}|${SIGNAL_MARKER}(?=:)`, "gim");
