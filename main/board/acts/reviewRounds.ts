/*
 * Carries out the four review actions on a lane: opening a round, recording its verdict,
 * confirming that verdict and standing the review down. The first three start with readReview,
 * which checks the chain and the packet's declarations and gathers the lane's rounds. Standing
 * down makes its own checks, because it depends on the dispatch that armed the lane and not on
 * what the packet says now. Every refusal comes before the append, since a contradictory record
 * would stay on the chain. All four end in one helper that appends the record and derives the
 * packet's block from it.
 */
import {
  GAUNTLET_HEAD_RE,
  GAUNTLET_REVIEW_POLICY,
  type GauntletLane,
  type GauntletRecord,
  type GauntletStandDown,
} from "../../../common/board/laneReviews.js";
import { type ChainPlace, type LaneTarget, laneControlId } from "../../../common/board/lanes.js";
import {
  currentStateFromMarkdown,
  packetFieldFromMarkdown,
} from "../../../common/board/packet/packet.js";
import type { PacketEventResult } from "../../../common/board/packetEvents.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { laneTarget } from "../lanes/fields.js";
import { findHeldLane } from "../lanes/laneHolds.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import {
  gauntletArmingUnverifiableRefusal,
  gauntletUnverifiableRefusal,
  heldVerbRefusal,
  laneControlUnverifiableRefusal,
} from "../lanes/refusals.js";
import { gauntletArmingFromEventPath } from "../lanes/reviewArming.js";
import {
  operatorVerifiedRecord,
  roundOpenedRecord,
  standDownRecord,
  verdictRecord,
} from "../lanes/reviewRecords.js";
import { gauntletFromEventPath } from "../lanes/reviewRounds.js";
import { isPacketFile } from "../packets/packetPlace.js";
import {
  type ActOutcome,
  lineOf,
  operatorText,
  type PacketAct,
  refusal,
  requiredAgent,
  requiredAssignment,
} from "./packetAct.js";

/** The lane under review, its rounds so far, and the adversary that its packet names. */
interface Review {
  /**
   * Its packetPath can be the one from earlier rounds instead of the one in the current
   * assignment.
   */
  lane: LaneTarget;
  rounds: GauntletLane["rounds"];
  /** The round that still waits for its verdict. */
  open: GauntletLane["rounds"][number] | undefined;
  adversary: string;
  /**
   * The packet's State when the action is taken. It goes into the record, and these actions don't
   * change it.
   */
  priorState: string;
}

async function readReview(act: PacketAct): Promise<Review> {
  const { name, taskId, filePath, eventPath, packet } = act;
  const agentId = await requiredAgent(act, "the governed builder lane");
  const lanes = await heldLanesFromEventPath(eventPath);
  // A chain that can't be verified is refused and not read as "no holds" or "no rounds", which
  // would let an action through on false grounds.
  if (lanes.integrity !== "verified") throw laneControlUnverifiableRefusal(name);
  const reviews = await gauntletFromEventPath(eventPath);
  if (reviews.integrity !== "verified") throw gauntletUnverifiableRefusal(name);
  const laneId = laneControlId(taskId, agentId);
  const { packetPath } = await requiredAssignment(
    act,
    lanes,
    laneId,
    "Dispatch the exact lane before recording gauntlet acts.",
  );
  // All rounds of a lane must name the same path, even if the file was renamed meanwhile.
  const earlier = reviews.lanes.get(laneId);
  // Asks whether the requested file is still the packet of the earlier rounds. An error in that
  // check counts as no, and the path of the assignment is used.
  const goesOn =
    earlier && (await isPacketFile(filePath, act.boardFolderPath, earlier).catch(() => false));
  // If round 1 named a.md and the same packet is now b.md, round 2 still names a.md. For a
  // different packet the lane gets the assigned path, and openReviewRound then refuses because the
  // paths differ.
  const lane = laneTarget(taskId, agentId, goesOn ? earlier.packetPath : packetPath);
  // "Adversarial" and "adversarial" are the same here. A packet without this field gives undefined
  // and is refused.
  const policy = packetFieldFromMarkdown(packet, "review_policy")?.toLowerCase();
  if (policy !== GAUNTLET_REVIEW_POLICY) {
    throw refusal(
      act,
      `packet ${taskId} does not declare 'review_policy: adversarial' — gauntlet acts exist only on lanes that declare adversarial review.`,
    );
  }
  const declared = packetFieldFromMarkdown(packet, "adversary") ?? "";
  // A missing, empty or unknown adversary ends in the same refusal, whatever error the lookup
  // gave.
  const adversary = await resolveStableAgentId(act.boardFolderPath, "", declared).catch(() => {
    throw refusal(
      act,
      `packet ${taskId} declares adversarial review without a configured 'adversary:' agent id.`,
    );
  });
  if (adversary === agentId) {
    throw refusal(
      act,
      `declared adversary ${adversary} IS the builder on ${lane.laneId} — an agent cannot review its own work.`,
    );
  }
  const rounds = earlier?.rounds ?? [];
  // There is at most one if rounds are opened here, because a new one is refused while another has
  // no verdict.
  const open = rounds.find(({ verdict }) => !verdict);
  return { lane, rounds, open, adversary, priorState: currentStateFromMarkdown(packet) };
}

/** Opens a round for the adversary, for exactly one commit. */
export async function openReviewRound(act: PacketAct): Promise<ActOutcome> {
  const { lane, rounds, open, adversary, priorState } = await readReview(act);
  const { name, request } = act;
  // Put in lower case before the test, so that one commit has only one spelling on the chain.
  const reviewedHead = lineOf(request.gauntletReviewedHead).toLowerCase();
  if (!GAUNTLET_HEAD_RE.test(reviewedHead)) {
    throw new Error(
      `${name} requires gauntletReviewedHead — the exact 40-hex commit the adversary will review. A round bound to nothing binds nothing.`,
    );
  }
  // Compared with the resolved agent id, and exactly: a different case or another agent is
  // refused, so the request can't swap the adversary.
  if (lineOf(request.gauntletAdversary) !== adversary) {
    throw refusal(act, `gauntletAdversary must be the packet-declared adversary ${adversary}.`);
  }
  if (open) {
    throw refusal(
      act,
      `round ${open.round} is still OPEN on ${lane.laneId} — the adversary must record a verdict before a new round opens.`,
    );
  }
  // Looking at the first round is enough because all rounds of a lane must share one path. For a
  // lane without rounds it is undefined and any packet will do.
  const reviewed = rounds[0]?.opened.packetPath;
  if (reviewed !== undefined && reviewed !== lane.packetPath) {
    throw refusal(
      act,
      `the earlier rounds on ${lane.laneId} reviewed ${reviewed}, and a round for another packet would make every review on this board unverifiable. Reassign the task to an agent without earlier rounds. Nothing was recorded.`,
    );
  }
  // Numbers start at 1 and follow on: with two finished rounds, the next is 3. Confirmed or not,
  // each earlier round counts.
  const round = rounds.length + 1;
  return await recorded(
    act,
    roundOpenedRecord(lane, { adversary, round, reviewedHead, priorState }),
    "round_opened",
    `round ${round} opened for adversary ${adversary} at head ${reviewedHead.slice(0, 8)}`,
  );
}

/** Records the adversary's verdict on the commit of the open round. */
export async function recordReviewVerdict(act: PacketAct): Promise<ActOutcome> {
  const { lane, open, priorState } = await readReview(act);
  const { name, request } = act;
  if (!open) {
    throw refusal(
      act,
      `no OPEN gauntlet round exists on ${lane.laneId} — open a round bound to the exact head before recording a verdict.`,
    );
  }
  // "safe" is accepted and recorded as "SAFE". Any other word is refused, and the round stays
  // open.
  const verdict = lineOf(request.gauntletVerdict).toUpperCase();
  if (verdict !== "SAFE" && verdict !== "UNSAFE") {
    throw new Error(
      `${name} requires gauntletVerdict SAFE or UNSAFE — the adversary's recorded judgment, nothing else.`,
    );
  }
  const findingsCount = request.gauntletFindingsCount;
  // The type is tested first, so the text "0" is refused just like a missing count, while the
  // number 0 passes.
  if (typeof findingsCount !== "number" || !Number.isInteger(findingsCount) || findingsCount < 0) {
    throw new Error(
      `${name} requires gauntletFindingsCount — a non-negative integer (0 is a recorded claim, not an omission).`,
    );
  }
  // Taken from the record that opened the round, not from the request or the packet. The verdict
  // therefore stays tied to the commit and adversary of the opening, even if the packet was edited
  // since.
  const { adversary, round, reviewedHead } = open.opened;
  return await recorded(
    act,
    verdictRecord(lane, open.opened, { verdict, findingsCount, priorState }),
    "verdict",
    `${verdict} · ${findingsCount} finding(s) · adversary ${adversary} · round ${round} · head ${reviewedHead.slice(0, 8)}`,
  );
}

/**
 * Records that the operator confirmed a verdict. Only a confirmed "SAFE" lets the work be accepted.
 */
export async function confirmReviewVerdict(act: PacketAct): Promise<ActOutcome> {
  const { lane, rounds, priorState } = await readReview(act);
  const verdictId = lineOf(act.request.gauntletVerdictRecordId);
  if (verdictId === "") {
    throw new Error(
      `${act.name} requires gauntletVerdictRecordId — the exact chained verdict the operator independently confirmed.`,
    );
  }
  // Searches all rounds of this lane, not only the last. A later round, open or not, doesn't
  // prevent the confirmation, but a verdict from another lane is not found.
  const judged = rounds.find(({ verdict }) => verdict?.id === verdictId);
  if (!judged?.verdict) {
    throw refusal(act, `no chained gauntlet verdict ${verdictId} exists on ${lane.laneId}.`);
  }
  // A verdict is confirmed once. The message names the existing record, so a repeated request
  // shows that the first one worked.
  if (judged.operatorVerified) {
    throw refusal(
      act,
      `verdict ${verdictId} is already operator-verified by record ${judged.operatorVerified.id}.`,
    );
  }
  const { round, adversary } = judged.verdict;
  return await recorded(
    act,
    operatorVerifiedRecord(lane, judged.verdict, priorState),
    "operator_verified",
    `operator verified verdict ${verdictId} (round ${round}, adversary ${adversary})`,
  );
}

/** Ends a lane's need for an adversarial review. There is no other way to do that. */
export async function standDownReview(act: PacketAct): Promise<ActOutcome> {
  const { name, taskId, filePath, eventPath } = act;
  const reason = operatorText(act.request.operatorReason);
  // Checked before anything is read, so a missing reason is reported even if the lane has other
  // problems.
  if (reason === "") {
    throw new Error(
      `${name} requires a typed reason — standing a declared gauntlet down is an explicit operator adjudication, recorded on the event chain. An unexplained stand-down is the silent disarm this record replaces.`,
    );
  }
  // The packet's review_policy and adversary lines are deliberately not consulted below. Removing
  // them from the file doesn't end the need for a review, and neither does it prevent this action.
  const agentId = await requiredAgent(act, "the governed builder lane");
  const lanes = await heldLanesFromEventPath(eventPath);
  if (lanes.integrity !== "verified") throw laneControlUnverifiableRefusal(name);
  const arming = await gauntletArmingFromEventPath(eventPath);
  if (arming.integrity !== "verified") throw gauntletArmingUnverifiableRefusal(name);
  const reviews = await gauntletFromEventPath(eventPath);
  if (reviews.integrity !== "verified") throw gauntletUnverifiableRefusal(name);
  const lane = laneTarget(taskId, agentId, filePath);
  // Called only for its refusal when the lane has no fitting assignment; the result isn't needed.
  await requiredAssignment(act, lanes, lane.laneId);
  // Only this action looks for a hold. Rounds can go on while a lane is held, but its review can't
  // be waived.
  const hold = findHeldLane(lanes.heldLanes, taskId, agentId);
  if (hold) throw heldVerbRefusal(name, hold);
  // A lane that the arming map doesn't contain is treated like one that was stood down: both lack
  // an armed dispatch.
  const { armedDispatchId, adversary } = arming.lanes.get(lane.laneId) ?? {};
  if (!armedDispatchId || !adversary) {
    throw refusal(
      act,
      `${lane.laneId} is not ARMED for adversarial review by any chain-validated dispatch — there is nothing to stand down.`,
    );
  }
  // After a reassignment, the adversary can be the agent that does the work. A record that names
  // one agent as both would make every lane of the board invalid for good.
  if (adversary === agentId) {
    throw refusal(
      act,
      `${agentId} was given the task that it was to review. Name another adversary in the packet and dispatch ${lane.laneId} first. Nothing was recorded.`,
    );
  }
  // A round with a verdict is no obstacle, even if the verdict is "UNSAFE" or unconfirmed.
  const open = reviews.lanes.get(lane.laneId)?.rounds.find(({ verdict }) => !verdict);
  if (open) {
    throw refusal(
      act,
      `gauntlet round ${open.round} is still OPEN on ${lane.laneId} — record the adversary's verdict before standing the gauntlet down, so no round is left unanswered on the chain.`,
    );
  }
  const priorState = currentStateFromMarkdown(act.packet);
  // The record names the dispatch that it disarms. Its reason is kept as operatorText returned it,
  // and only the text for the packet is reduced to a single line.
  return await recorded(
    act,
    standDownRecord(lane, { armedDispatchId, adversary, reason, priorState }),
    "stand_down",
    `adversarial review stood down (armed by ${armedDispatchId}, adversary ${adversary}) — ${singleLine(reason)}`,
  );
}

/**
 * Takes a record without its place on the chain, because position and hash are known only after
 * the append.
 */
async function recorded(
  act: PacketAct,
  record: Omit<GauntletRecord | GauntletStandDown, keyof ChainPlace>,
  gauntletRecorded: PacketEventResult["gauntletRecorded"],
  reason: string,
): Promise<ActOutcome> {
  // If this fails, the error goes up and no block is returned, so the packet can't tell of a
  // record that doesn't exist.
  const { chainHash, chainPosition, warning } = await act.append(record);
  const { id, state, laneId: lane, at } = record;
  // State, id and time are copied from the record, so packet and chain agree. The echo hands the
  // id back to the caller, who needs a verdict's id to confirm it later.
  return {
    block: { state, lane, reason, position: chainPosition, commandId: id, at },
    echo: { gauntletRecorded, gauntletRecordId: id, gauntletChainHash: chainHash },
    warning,
  };
}
