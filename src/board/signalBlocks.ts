import { headingBodies } from "../../common/board/packet/signalPayloads.js";
import type { SignalRecord } from "./packetRecord.js";

/** Every signal block below a heading, repeated ones too. */
export function parseSignalBlocks(text: string): SignalRecord[] {
  return Array.from(headingBodies(text, /```[a-z]*\r?\n/gi), signalRecord);
}

function signalRecord(body: string): SignalRecord {
  const values = new Map<string, string>();
  for (const line of body.split("\n")) {
    const equals = line.indexOf("=");
    const key = line.slice(0, Math.max(0, equals)).trimEnd();
    if (/^[a-z]\w*$/i.test(key)) values.set(key.toLowerCase(), line.slice(equals + 1).trim());
  }
  const take = (key: string) => {
    const value = values.get(key);
    values.delete(key);
    return value ?? null;
  };
  return {
    task: take("task"),
    state: take("state"),
    owner: take("owner"),
    reviewer: take("reviewer"),
    action: take("action"),
    verdict: take("verdict"),
    report: take("report"),
    next: take("next"),
    at: take("at"),
    extras: Object.fromEntries(values),
  };
}

/**
 * What the console and the operator write, and no agent returns. The main process has longer lists
 * of its own: there each reader refuses what it would take for such an act.
 */
const OPERATOR_SIGNAL_ACTIONS: ReadonlySet<string> = new Set([
  "create_packet",
  "dispatch",
  "accept",
  "close",
  "request_changes",
  "operator_hold",
  "operator_release",
  "operator_repair_lane_control",
  "operator_steer",
  "operator_reassign",
]);

export function isOperatorSignalAction(action: string | null): boolean {
  return OPERATOR_SIGNAL_ACTIONS.has(action?.trim().toLowerCase() ?? "");
}
