import type { ObservedReturn, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { acceptedStates, UNPROVEN_ACCEPT_STATE } from "../../common/board/packet/states.js";
import { isSameReturn, latestAgentSignal } from "./agentReturn.js";
import type { PacketRecord } from "./packetRecord.js";

/**
 * Corrects the packets with what the board's record says: their States, and the times that returns
 * leave out. Any agent can write a packet, so "accepted" is believed only if the record shows the
 * accept.
 *
 * `compared` holds the packets that were read before the record. A newer packet may tell of an
 * accept that the record will show in a moment.
 */
export function packetsAsRecorded(
  packets: readonly PacketRecord[],
  ops: OpsSnapshot | null,
  compared: readonly PacketRecord[],
): readonly PacketRecord[] {
  const unproven = new Set(ops && unprovenPackets(packets, ops));
  const old = new Set(compared);
  return packets.map((packet) => {
    const observed = ops?.observedReturns[packet.id];
    const known = observed ? withObserved(packet, observed) : packet;
    return unproven.has(packet) ? asClaim(known, old.has(packet) ? "refuted" : "unclear") : known;
  });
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

/** The packets that say accepted while the record doesn't. */
export function unprovenPackets(
  packets: readonly PacketRecord[],
  { eventChain, acceptedTasks }: Pick<OpsSnapshot, "eventChain" | "acceptedTasks">,
): PacketRecord[] {
  // If the record can't be trusted, it refutes nothing. The tasks then wait until it is repaired.
  if (eventChain.status !== "verified") return [];
  const accepted = new Set(acceptedTasks.map(({ taskId }) => taskId));
  return packets.filter(({ id, state }) => acceptedStates.has(state) && !accepted.has(id));
}

/** The copies are reused for as long as the packet doesn't change. */
const claims = { refuted: newClaims(), unclear: newClaims() };

function newClaims() {
  return new WeakMap<PacketRecord, PacketRecord>();
}

function asClaim(packet: PacketRecord, kind: keyof typeof claims): PacketRecord {
  const known = claims[kind].get(packet);
  if (known) return known;
  const claim: PacketRecord = {
    ...packet,
    state: UNPROVEN_ACCEPT_STATE,
    rawState: null,
    unprovenAccept: { packetSays: packet.rawState ?? packet.state, isRefuted: kind === "refuted" },
  };
  claims[kind].set(packet, claim);
  return claim;
}
