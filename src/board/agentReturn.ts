import { isConsoleAct } from "../../common/packet/operatorActs.js";
import { normalizeStateForRead } from "../../common/packet/states.js";
import type { PacketRecord, SignalRecord } from "./packetRecord.js";

/**
 * The newest block of a packet that an agent wrote. Checks, dispatches and acts of the operator
 * leave blocks too, and none of their words are the agent's.
 */
export function latestAgentSignal({ signals }: Pick<PacketRecord, "signals">): SignalRecord | null {
  return signals.findLast((signal) => !isConsoleSignal(signal)) ?? null;
}

export function isConsoleSignal({ action, state, extras }: SignalRecord): boolean {
  const declaredAgent = extras.agent;
  return isConsoleAct({ action, declaredAgent, state: normalizeStateForRead(state) });
}
