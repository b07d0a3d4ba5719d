/*
 * Puts into words how far a task's work is proven, as a short line and a full sentence.
 * proofOfPacket runs through the cases in a fixed order and returns at the first that applies:
 * doubts about the record, then holds, then the packet's state. Only a packet that passes them all
 * is judged by the agent's latest verdict, and that counts as a claim, not as proof. The helpers
 * below it only build the texts.
 */
import type { HeldLane } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import { latestAgentSignal } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { clipOneLine, countNoun } from "../../lib/shortTexts.js";
import type { ProofState } from "./ledgerRow.js";
import { reasonFor } from "./signals.js";
import type { TaskFacts } from "./taskFacts.js";

/**
 * A packet in one of these states is reported by its state alone, and its agent's verdict is not
 * quoted.
 */
const SEALED_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "AUDITED",
  "AUDITED_PARTIAL",
  "AUDITED_MERGEABLE",
  "MERGED",
  "DONE",
  "CLOSED",
]);

/**
 * Limits for quoting a verdict in the short line and in the sentence. The claim field keeps the
 * whole trimmed verdict.
 */
const COMPACT_CLAIM_CHARS = 48;
const CLAIM_CHARS = 200;

/** Says what is proven about a task's work, and what is only claimed. */
export function proofOfPacket({ packet, integrity, heldLanes }: TaskFacts): ProofState {
  // This has to come first: heldByTask in useLedger.ts reports no holds unless the integrity is
  // verified, so an empty heldLanes would prove nothing here.
  if (integrity !== "verified") {
    return {
      kind: "unverifiable",
      compact: "UNVERIFIABLE · lane-control chain",
      sentence:
        "UNVERIFIABLE — the lane-control event chain cannot currently prove held or unheld state. This row is fail-closed: dispatch and accept remain unavailable until an explicit operator repair restores chain integrity.",
    };
  }
  // A hold outranks the packet's state, so a BLOCKED packet with a held lane is shown as held and
  // its reason for blocking is left out.
  if (heldLanes.length > 0) return heldProof(heldLanes);
  // reasonFor looks only at signals that carry this same state, and skips console signals other
  // than "block". It takes the verdict of the last one left, so if that one has none, an earlier
  // reason isn't used instead.
  if (packet.state === "BLOCKED") {
    return blockedProof(packet, reasonFor(packet.state, packet.signals));
  }
  // The short line has the state in lower case: AUDITED_PARTIAL becomes "⬡ audited_partial ·
  // operator-recorded".
  if (SEALED_STATES.has(packet.state)) {
    return {
      kind: "sealed",
      compact: `⬡ ${packet.state.toLowerCase()} · operator-recorded`,
      sentence: `⬡ ${packet.state} — operator-recorded packet state; the board file is the record at rest. A state proves where the lane stands, not that its work was verified — any naming verification fact for this lane is cited separately, on Chain.`,
    };
  }
  if (packet.state === "DEFERRED") {
    return plain(
      "deferred by operator · no verification pending",
      "Deferred by operator decision. No verification is pending and none is claimed — the lane can return to the queue without any fact changing hands.",
    );
  }
  // Returns before the verdict is read, so words that an agent wrote while working, or in an
  // earlier round, don't appear as a claim.
  if (packet.state === "IN_PROGRESS") {
    return plain(
      "in flight · no fact can exist yet",
      "In flight — no fact can exist yet. Any progress prose in signals is arrival-grade only and renders without color until a return is bound.",
    );
  }
  if (packet.state === "READY" || packet.state === "PROPOSED") {
    return plain(
      "nothing to verify · no color claimed",
      "Nothing to verify · no color claimed. A proof state cannot exist before a dispatch does.",
    );
  }
  // A verdict of nothing but spaces is trimmed to an empty string and counts as none.
  const verdict = latestAgentSignal(packet)?.verdict?.trim();
  if (!verdict) {
    return plain(
      "returned without a verdict · nothing claimed",
      "Returned without a verdict — nothing claimed, nothing colored. The lane awaits an operator decision on the record as it stands.",
    );
  }
  return {
    kind: "claimed",
    compact: `CLAIMED “${clipOneLine(verdict, COMPACT_CLAIM_CHARS)}”`,
    sentence: `CLAIMED “${clipOneLine(verdict, CLAIM_CHARS)}” — agent prose — no chain fact bound in this view. A claim is not a fact until a cross-vendor verification record names it; verification facts resolve on Chain, never from a pasted verdict.`,
    claim: verdict,
  };
}

function plain(compact: string, sentence: string): ProofState {
  return { kind: "plain", compact, sentence };
}

/**
 * Expects at least one lane, which proofOfPacket checks before calling. A single hold is quoted
 * with its level, chain position and reason.
 */
function heldProof(lanes: readonly HeldLane[]): ProofState {
  const [first] = lanes;
  if (first && lanes.length === 1) {
    const { level, chainPosition, reason } = first;
    return {
      kind: "held",
      compact: `HELD · ${level} · chain #${chainPosition}`,
      sentence: `HELD — operator act at ${level}, chain #${chainPosition}. Reason verbatim: ${reason}`,
    };
  }
  // With several holds each entry also names its lane, since level and position alone wouldn't
  // tell them apart. Two lanes give "2 LANES HELD" in the short line and both entries, joined by "
  // · ", in the sentence.
  const holds = lanes.map(
    ({ laneId, level, chainPosition, reason }) =>
      `${laneId} at ${level}, chain #${chainPosition} — ${reason}`,
  );
  return {
    kind: "held",
    compact: `${lanes.length} LANES HELD · operator acts`,
    sentence: `${lanes.length} lanes are HELD by operator acts: ${holds.join(" · ")}`,
  };
}

/**
 * The kind is "blocked" with or without a reason, but claim is set only when there are words to
 * quote.
 */
function blockedProof(packet: PacketRecord, verdict: string | undefined): ProofState {
  if (!verdict) {
    return {
      kind: "blocked",
      compact: "blocked · no reason recorded",
      sentence:
        "BLOCKED — no verbatim reason was recorded. Honest absence is preserved; this view does not invent an explanation.",
    };
  }
  return {
    kind: "blocked",
    compact: "honest return · verbatim reason on record",
    sentence: `BLOCKED — honest failure. The agent stopped and said why, verbatim. ${countNoun(packet.evidenceRefs.length, "evidence ref")} on record. Nothing deleted, nothing softened — rendered at the same typographic weight as success.`,
    claim: verdict,
  };
}
