import type { ObservedReturn, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { acceptedStates, type StateRead } from "../../common/board/packet/states.js";
import { factsByTask, taskStanding } from "../../common/board/standing.js";
import { isSameReturn, latestAgentSignal } from "./agentReturn.js";
import type { PacketRecord } from "./packetRecord.js";

/**
 * Corrects the packets with what the board's record says: their States, and the times that returns
 * leave out. Any agent can write a packet, and a State line may be old or unreadable, so the record
 * decides.
 *
 * `compared` holds the packets that were read before the record. A newer packet may tell of an
 * accept that the record will show in a moment.
 */
export function packetsAsRecorded(
  packets: readonly PacketRecord[],
  ops: OpsSnapshot | null,
  compared: readonly PacketRecord[],
): readonly PacketRecord[] {
  if (!ops) return packets;
  const old = new Set(compared);
  const factsOf = factsByTask(ops);
  return packets.map((packet) => {
    const { state } = taskStanding(packet.state, factsOf(packet.id));
    // An accept that a later return or check has ended was true when the packet said so.
    const wasAccepted = ops.taskTimes[packet.id]?.accepted !== undefined;
    const isRefuted = old.has(packet) && !wasAccepted;
    const corrected = state === packet.state ? packet : withState(packet, state, isRefuted);
    const observed = ops.observedReturns[packet.id];
    return observed ? withObserved(corrected, observed) : corrected;
  });
}

/** The packets whose State the record corrects. */
export function correctedPackets(
  packets: readonly PacketRecord[],
  ops: OpsSnapshot,
): PacketRecord[] {
  const factsOf = factsByTask(ops);
  return packets.filter(({ id, state }) => taskStanding(state, factsOf(id)).state !== state);
}

/**
 * The corrected copy of each packet. It is reused until something changes, which avoids rendering
 * it again.
 */
const observedPackets = new WeakMap<PacketRecord, { key: string; packet: PacketRecord }>();

/**
 * Adds what the record knows of the newest return: what git saw, and when it came in, since agents
 * aren't asked to write a time.
 */
function withObserved(packet: PacketRecord, observed: ObservedReturn): PacketRecord {
  const key = JSON.stringify(observed);
  const known = observedPackets.get(packet);
  if (known?.key === key) return known.packet;
  const returned = latestAgentSignal(packet);
  if (!returned || !isSameReturn(returned, observed)) return packet;
  const at = Number.isNaN(Date.parse(returned.at ?? "")) ? (observed.at ?? null) : returned.at;
  const signals = packet.signals.map((signal) =>
    signal === returned ? { ...signal, at, observed } : signal,
  );
  const corrected = { ...packet, signals, lastSignal: signals.at(-1) ?? null };
  observedPackets.set(packet, { key, packet: corrected });
  return corrected;
}

/** The copies are reused for as long as nothing about them changes. */
const corrections = new WeakMap<PacketRecord, PacketRecord>();

function withState(packet: PacketRecord, state: StateRead, isRefuted: boolean): PacketRecord {
  const isUnproven = acceptedStates.has(packet.state) && !acceptedStates.has(state);
  const packetSays = packet.rawState ?? packet.state;
  const unprovenAccept = isUnproven ? { packetSays, isRefuted } : undefined;
  const known = corrections.get(packet);
  const isSame = known?.unprovenAccept?.isRefuted === unprovenAccept?.isRefuted;
  if (known && isSame && known.state === state) return known;
  const corrected: PacketRecord = { ...packet, state, rawState: null, isCorrected: true };
  if (unprovenAccept) corrected.unprovenAccept = unprovenAccept;
  corrections.set(packet, corrected);
  return corrected;
}
