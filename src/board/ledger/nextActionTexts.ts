import type { DispatchMode } from "../../../common/board/dispatch.js";
import { singleLine } from "../../../common/board/signalText.js";
import { isValidAgentId } from "../../agents/agentNames.js";
import { isConsoleSignal } from "../agentReturn.js";
import type { SignalRecord } from "../packetRecord.js";
import { actionOf } from "./signals.js";

/** What the next step of a task is read from. */

export function lastSignalAction(signals: readonly SignalRecord[]): string | undefined {
  const last = signals.at(-1);
  return last && actionOf(last);
}

export function lastSignalVerdict(signals: readonly SignalRecord[]): string | undefined {
  return singleLine(signals.at(-1)?.verdict ?? "") || undefined;
}

/** Why the work can't go on: the agent's own reason, or that of whoever blocked the task. */
export function lastReason(signals: readonly SignalRecord[]): string | undefined {
  return lastSignalVerdict(
    signals.filter((signal) => !isConsoleSignal(signal) || actionOf(signal) === "block"),
  );
}

/**
 * The command that the operator can copy to send a task to a reviewer. Any agent can write a
 * packet's reviewer, so nothing but an agent's id gets into it.
 */
export function dispatchCliHint(
  taskId: string,
  agent?: string | null,
  mode: DispatchMode = "review",
): string {
  const reviewer = isValidAgentId(agent) ? agent : "codex";
  return `node tools/corvane-dispatch.mjs --board "<board>" --task ${taskId} --agent ${reviewer} --mode ${mode} --wake`;
}
