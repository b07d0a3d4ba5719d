import { safeAgentSlug } from "../../common/board/lanes.js";
import type { LatestLaneReturn, ObservedReturn } from "../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../common/board/packet/operatorActs.js";
import { normalizeStateForRead } from "../../common/board/packet/states.js";
import type { PacketRecord, SignalRecord } from "./packetRecord.js";

/**
 * The newest signal block in a packet that an agent wrote. Checks, dispatches and the operator's
 * actions also write blocks, but those contain nothing from the agent.
 */
export function latestAgentSignal({ signals }: Pick<PacketRecord, "signals">): SignalRecord | null {
  return signals.findLast((signal) => !isConsoleSignal(signal)) ?? null;
}

/** The agent that a signal block names, or else its owner. Empty if it names neither. */
export function agentOfSignal({ extras, owner }: SignalRecord): string {
  return extras.agent?.trim() || owner?.trim() || "";
}

export function isConsoleSignal({ action, state, extras }: SignalRecord): boolean {
  const declaredAgent = extras.agent;
  return isConsoleAct({ action, declaredAgent, state: normalizeStateForRead(state) });
}

/** What an agent reported when it returned its work. */
interface AgentReturn {
  signal: SignalRecord;
  /** The report came through the instruction file, which provides a text but no list of files. */
  isFromRecord: boolean;
}

/**
 * The newest return of a lane. Some returns write a block into the packet, others only an entry in
 * the record, so the newer of the two is used. If the record has none, the newest block of any
 * agent is used.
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
  // Blocks often don't say who wrote them or when, so the record's entry fills that in.
  const { agent = null, at = null } = onRecord ?? {};
  const owner = signal.extras.agent || signal.owner || agent;
  // What git saw belongs to this lane's return, not to the packet's newest one.
  const observed = onRecord && isSameReturn(signal, onRecord) ? onRecord : undefined;
  const noted = onRecord ? { observed } : {};
  return { signal: { ...signal, owner, at: signal.at || at, ...noted }, isFromRecord: false };
}

/** Whether a block is the return that the record knows. */
export function isSameReturn(
  { at, verdict }: SignalRecord,
  recorded: Pick<ObservedReturn, "at" | "verdict">,
): boolean {
  const said = Date.parse(at ?? "");
  if (!Number.isNaN(said)) return said === Date.parse(recorded.at ?? "");
  return (verdict?.trim() ?? "").startsWith(recorded.verdict?.trim() ?? "");
}

/** Whether the block is the return that the record knows, or a newer one. */
function isUpToDate(signal: SignalRecord, { verdict = "", at }: LatestLaneReturn): boolean {
  const [said, recorded] = [Date.parse(signal.at ?? ""), Date.parse(at ?? "")];
  if (!Number.isNaN(said) && !Number.isNaN(recorded)) return said >= recorded;
  // Without times, the texts are compared. The record only holds the beginning of the text.
  return verdict !== "" && (signal.verdict?.trim() ?? "").startsWith(verdict.trim());
}

function signalOnRecord(returned: LatestLaneReturn): SignalRecord {
  const { taskId, agent, ...said } = returned;
  const { state = null, verdict = null, next = null, report = null, at = null } = said;
  const nothing = { reviewer: null, action: null, extras: {} };
  const words = { state, verdict, next, report, at };
  return { task: taskId, owner: agent, ...words, ...nothing, observed: returned };
}
