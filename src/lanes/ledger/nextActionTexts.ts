import { singleLine } from "../../../common/lib/signalText.js";
import { isConsoleSignal } from "../../board/agentReturn.js";
import type { SignalRecord } from "../../board/packetRecord.js";
import { actionOf } from "./signals.js";

/** Texts from a task's signals that the next step depends on. */

export function lastSignalAction(signals: readonly SignalRecord[]): string | undefined {
  const last = signals.at(-1);
  return last && actionOf(last);
}

export function lastSignalVerdict(signals: readonly SignalRecord[]): string | undefined {
  return singleLine(signals.at(-1)?.verdict ?? "") || undefined;
}

/** Why the work can't continue, in the words of the agent or of whoever blocked the task. */
export function lastReason(signals: readonly SignalRecord[]): string | undefined {
  return lastSignalVerdict(
    signals.filter((signal) => !isConsoleSignal(signal) || actionOf(signal) === "block"),
  );
}
