/*
 * Picks the advice shown for a task: a verb, a text, who should act, a tone and a reason. A table
 * gives the usual advice for each packet State, and the latest signals can replace it or make its
 * reason more specific. For a whole packet, the task's standing is consulted first and can settle
 * the answer before State and signals are read. A refuted accept then changes just the reason.
 */
import type { StateRead } from "../../../common/board/packet/states.js";
import type { TaskStanding } from "../../../common/board/standing.js";
import type { PacketRecord, SignalRecord } from "../../board/packetRecord.js";
import { WORKED_SINCE_CHECKS } from "../returnStep.js";
import type { NextAction } from "./ledgerRow.js";
import { lastSignalAction, lastSignalVerdict, reasonFor } from "./signals.js";

/**
 * Shared by REVIEW_READY and RETURNED. It has to be declared before the table, which reads it
 * while the module loads.
 */
const RETURNED: NextAction = {
  verb: "review",
  text: "Operator: review the returned agent output",
  actor: "governor",
  tone: "attention",
  reason: "An agent returned output. Review the report, then accept, request changes, or block.",
};

/**
 * The Record type requires an entry for each State, so a State added to StateRead without advice
 * fails to type-check. The entries are shared objects, so callers must copy one before changing
 * it.
 */
const NEXT_ACTIONS: Readonly<Record<StateRead, NextAction>> = {
  PROPOSED: {
    verb: "refine",
    text: "Governor: refine scope or claim",
    actor: "governor",
    tone: "info",
    reason: "Packet drafted but not yet committed to. Confirm scope before claiming.",
  },
  READY: {
    verb: "claim",
    text: "Owner: claim and start",
    actor: "owner",
    tone: "info",
    reason: "Packet is scoped and unblocked. Owner can begin.",
  },
  IN_PROGRESS: {
    verb: "continue",
    text: "Owner: continue work; submit_review when done",
    actor: "owner",
    tone: "info",
    reason: "Work is underway. Submit for review when the acceptance criteria are met.",
  },
  REVIEW_READY: RETURNED,
  RETURNED,
  RETURNED_UNREVIEWED: {
    verb: "review",
    text: "Operator: run the committed checks on this return",
    actor: "governor",
    tone: "attention",
    reason:
      "An agent returned output that nobody has reviewed or verified. Run the committed checks, then accept, request changes, or block.",
  },
  AUDITED_PARTIAL: {
    verb: "rework",
    text: "Owner: address audit findings, then re-submit",
    actor: "owner",
    tone: "attention",
    reason: "Reviewer flagged issues. Owner addresses them and resubmits for re-review.",
  },
  AUDITED: {
    verb: "decide",
    text: "Governor: merge or defer",
    actor: "governor",
    tone: "success",
    reason: "Reviewer accepted. Governor makes the merge / defer call.",
  },
  AUDITED_MERGEABLE: {
    verb: "merge",
    text: "Governor: merge now",
    actor: "governor",
    tone: "success",
    reason: "Reviewer explicitly marked the packet mergeable. Land it.",
  },
  MERGED: {
    verb: "release",
    text: "Governor: stage release artifacts, then close",
    actor: "governor",
    tone: "info",
    reason: "Code merged. Stage installer / publish / verify before marking CLOSED.",
  },
  DONE: {
    verb: "archive",
    text: "Packet complete — no further action",
    actor: "nobody",
    tone: "idle",
    reason: "Work shipped and accepted. Keep packet for audit history.",
  },
  CLOSED: {
    verb: "archive",
    text: "Packet closed — no further action",
    actor: "nobody",
    tone: "idle",
    reason: "Closed by operator. Retained for audit history.",
  },
  BLOCKED: {
    verb: "unblock",
    text: "Owner: resolve blocker (see latest signal)",
    actor: "owner",
    tone: "urgent",
    reason: "Work cannot proceed until the blocker is resolved.",
  },
  DEFERRED: {
    verb: "review",
    text: "Governor: review deferred queue (weekly cadence)",
    actor: "governor",
    tone: "idle",
    reason: "Intentionally deferred. Re-evaluate at the next planning slot.",
  },
  UNKNOWN: {
    verb: "classify",
    text: "Owner: clarify state in packet front-matter",
    actor: "owner",
    tone: "attention",
    reason: "Packet state did not match any canonical token. Set a real State: line.",
  },
};

/**
 * Suggests on the Board page what should happen next on a task and who should do it. It is only
 * advice: no action is allowed or refused because of it.
 */
export function nextAction(state: StateRead, signals: readonly SignalRecord[]): NextAction {
  const usual = NEXT_ACTIONS[state];
  const action = lastSignalAction(signals);
  const verdict = lastSignalVerdict(signals);
  // The last signal can report a block while the packet still says IN_PROGRESS, and the advice
  // then follows the signal. An empty verdict falls back to the fixed reason.
  if (state === "IN_PROGRESS" && action === "block") {
    return {
      verb: "unblock",
      text: "Owner: resolve blocker before continuing",
      actor: "owner",
      tone: "urgent",
      reason: verdict || "Owner self-reported a block. Resolve before resuming work.",
    };
  }
  // The packet's State stays AUDITED, but a last signal of accept_mergeable moves the advice from
  // "merge or defer" to "merge now".
  if (state === "AUDITED" && action === "accept_mergeable") return NEXT_ACTIONS.AUDITED_MERGEABLE;
  const reason = reasonFor(state, signals);
  if (state === "AUDITED_PARTIAL" && reason) {
    // Copies the entry, so the shared table stays unchanged. With a reason of "tests missing", the
    // result reads "Reviewer findings: tests missing", while verb, actor and tone remain those of
    // AUDITED_PARTIAL. Without a reason, the usual text is kept.
    return { ...usual, reason: `Reviewer findings: ${reason}` };
  }
  if (state === "BLOCKED" && reason) return { ...usual, reason: `Blocked: ${reason}` };
  return usual;
}

/**
 * The standing is optional. Without it, stage and acts are undefined, both early returns are
 * skipped, and the advice rests on the packet alone.
 */
export function nextActionForPacket(
  packet: PacketRecord,
  { stage, acts }: Partial<Pick<TaskStanding, "stage" | "acts">> = {},
): NextAction {
  // The stage outranks the packet's State: a packet that still reads AUDITED gets the advice for
  // DONE once its task is merged.
  if (stage === "merged") return NEXT_ACTIONS.DONE;
  // Only the first act counts. If the acts were merge and then checks, this wouldn't apply and the
  // packet's own advice would be used.
  if (stage === "accepted" && acts?.[0] === "checks") return CHECK_AGAIN;
  const { state, signals, unprovenAccept } = packet;
  const next = nextAction(state, signals);
  // Replaces the reason, including one taken from signals, but keeps verb, text, actor and tone
  // from the advice chosen above.
  return unprovenAccept?.isRefuted ? { ...next, reason: NO_ACCEPT_RECORDED } : next;
}

/**
 * This constant and the next are declared below the function that uses them. That works because
 * they are read when it is called, so it mustn't be called while this module is still loading.
 */
const CHECK_AGAIN: NextAction = {
  verb: "verify",
  text: `Operator: run the checks again — ${WORKED_SINCE_CHECKS}`,
  actor: "governor",
  tone: "attention",
  reason: "You accepted this work, and a merge takes only what the checks have seen.",
};

const NO_ACCEPT_RECORDED =
  "The packet says accepted, but the record shows no accept of its latest work. Run the committed checks, then accept, request changes, or block.";
