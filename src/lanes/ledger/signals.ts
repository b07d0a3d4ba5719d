import { cleanSignalAction } from "../../../common/lib/signalText.js";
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
