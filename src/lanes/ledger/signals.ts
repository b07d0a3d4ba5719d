import { normalizeStateForRead, type StateRead } from "../../../common/board/packet/states.js";
import { cleanSignalAction, singleLine } from "../../../common/lib/signalText.js";
import { isConsoleSignal } from "../../board/agentReturn.js";
import type { PacketRecord, SignalRecord } from "../../board/packetRecord.js";

/** Helpers for reading a packet's signal blocks. */

export function actionOf({ action }: SignalRecord): string {
  return cleanSignalAction(action ?? "").toLowerCase();
}

const LANE_CONTROL_ACTIONS: ReadonlySet<string> = new Set([
  "operator_hold",
  "operator_release",
  "operator_repair_lane_control",
  "operator_steer",
  "operator_reassign",
  "gauntlet_round_opened",
  "gauntlet_verdict",
  "gauntlet_operator_verified",
  "gauntlet_stand_down",
]);

/**
 * The newest block that sets the packet's State. Blocks that hold, reassign or review a lane don't.
 */
export function newestStateSignal({
  signals,
}: Pick<PacketRecord, "signals">): SignalRecord | undefined {
  return signals.findLast(
    (signal) => signal.state?.trim() && !LANE_CONTROL_ACTIONS.has(actionOf(signal)),
  );
}

export function lastSignalAction(signals: readonly SignalRecord[]): string | undefined {
  const last = signals.at(-1);
  return last && actionOf(last);
}

export function lastSignalVerdict(signals: readonly SignalRecord[]): string | undefined {
  return singleLine(signals.at(-1)?.verdict ?? "") || undefined;
}

/** Why a task is in this State, in the words of the agent that said so or of whoever blocked it. */
export function reasonFor(state: StateRead, signals: readonly SignalRecord[]): string | undefined {
  return lastSignalVerdict(
    signals.filter(
      (signal) =>
        normalizeStateForRead(signal.state) === state &&
        (!isConsoleSignal(signal) || actionOf(signal) === "block"),
    ),
  );
}
