import { safeAgentSlug } from "../../common/board/lanes.js";
import type { LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../common/board/packet/operatorActs.js";
import { normalizeStateForRead } from "../../common/board/packet/states.js";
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

/** What an agent said when it came back. */
interface AgentReturn {
  signal: SignalRecord;
  /** It came through the instruction file, which brings words and no list of files. */
  isFromRecord: boolean;
}

/**
 * The newest return of a lane. Some leave a block in the packet and some only an entry on the record,
 * so the newer of both counts. Without an entry the packet's newest return of any agent does.
 */
export function newestAgentReturn(
  { signals }: Pick<PacketRecord, "signals">,
  onRecord: LatestLaneReturn | undefined,
): AgentReturn | null {
  const isOfLane = ({ extras: { agent } }: SignalRecord) =>
    !onRecord || !agent?.trim() || safeAgentSlug(agent) === safeAgentSlug(onRecord.agent);
  const signal = latestAgentSignal({ signals: signals.filter(isOfLane) });
  if (onRecord && !(signal && isUpToDate(signal, onRecord))) {
    return { signal: signalOnRecord(onRecord), isFromRecord: true };
  }
  if (!signal) return null;
  // Blocks often leave out who wrote them, and when.
  const { agent = null, at = null } = onRecord ?? {};
  const owner = signal.extras.agent || signal.owner || agent;
  return { signal: { ...signal, owner, at: signal.at || at }, isFromRecord: false };
}

/** The record's entry is this very block, or an older return. */
function isUpToDate(signal: SignalRecord, { verdict = "", at }: LatestLaneReturn): boolean {
  const [said, recorded] = [Date.parse(signal.at ?? ""), Date.parse(at ?? "")];
  if (!Number.isNaN(said) && !Number.isNaN(recorded)) return said >= recorded;
  // The record has the beginning of what was said.
  return verdict !== "" && (signal.verdict?.trim() ?? "").startsWith(verdict.trim());
}

function signalOnRecord({ taskId, agent, ...said }: LatestLaneReturn): SignalRecord {
  const { state = null, verdict = null, next = null, report = null, at = null } = said;
  const nothing = { reviewer: null, action: null, extras: {} };
  return { task: taskId, owner: agent, state, verdict, next, report, at, ...nothing };
}
