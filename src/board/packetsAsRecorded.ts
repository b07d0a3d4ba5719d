import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { acceptedStates, UNPROVEN_ACCEPT_STATE } from "../../common/board/packet/states.js";
import { latestAgentSignal } from "./agentReturn.js";
import type { PacketRecord } from "./packetRecord.js";

/**
 * The packets with the States that count, and with the times that their returns leave out. Every
 * agent can write a packet, so one that says accepted is believed only when the board's record shows
 * the accept. `compared` are those that were read before the record: a newer one may tell of an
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
    const returnedAt = ops?.taskTimes[packet.id]?.returned;
    const timed = returnedAt === undefined ? packet : withReturnTime(packet, returnedAt);
    return unproven.has(packet) ? asClaim(timed, old.has(packet) ? "refuted" : "unclear") : timed;
  });
}

/** What became of each packet, which stays the same object for as long as nothing changes. */
const timedPackets = new WeakMap<PacketRecord, { at: string; packet: PacketRecord }>();

/** Agents aren't asked for a time. The record knows when it took their newest return in. */
function withReturnTime(packet: PacketRecord, at: string): PacketRecord {
  const known = timedPackets.get(packet);
  if (known?.at === at) return known.packet;
  const returned = latestAgentSignal(packet);
  if (!returned || !Number.isNaN(Date.parse(returned.at ?? ""))) return packet;
  const signals = packet.signals.map((signal) =>
    signal === returned ? { ...signal, at } : signal,
  );
  const timed = { ...packet, signals, lastSignal: signals.at(-1) ?? null };
  timedPackets.set(packet, { at, packet: timed });
  return timed;
}

/** Those that say accepted, and the record doesn't. */
export function unprovenPackets(
  packets: readonly PacketRecord[],
  { eventChain, acceptedTasks }: Pick<OpsSnapshot, "eventChain" | "acceptedTasks">,
): PacketRecord[] {
  // Without a record that holds, every task waits for its repair.
  if (eventChain.status !== "verified") return [];
  const accepted = new Set(acceptedTasks.map(({ taskId }) => taskId));
  return packets.filter(({ id, state }) => acceptedStates.has(state) && !accepted.has(id));
}

/** A packet that didn't change stays the same object. */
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
