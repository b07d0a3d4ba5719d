/*
 * Decides from a packet's text and the lane's earlier state which review policy, and which
 * adversary, a dispatch will record. The written policy is checked first, then a lane that is
 * already armed is held to its review, and only a packet that asks for the review has its
 * adversary resolved and compared with agent and owner. Every conflict throws, so a returned value
 * can be recorded as it is.
 */
import {
  GAUNTLET_REVIEW_POLICY,
  GAUNTLET_REVIEW_POLICY_NONE,
  type GauntletArmedLane,
} from "../../../common/board/laneReviews.js";
import { type LaneTarget, safeAgentSlug } from "../../../common/board/lanes.js";
import { packetFieldFromMarkdown } from "../../../common/board/packet/packet.js";
import { singleLine } from "../../../common/lib/signalText.js";
import type { DispatchRecord } from "../lanes/dispatchRecord.js";

type StatedReview = Pick<DispatchRecord, "reviewPolicy" | "adversary">;

/**
 * What a dispatch records about adversarial review. A packet asks for the review and the dispatch
 * makes it binding, so that deleting a line from the packet can't remove it.
 */
export async function reviewToState(
  packet: string,
  { laneId, agent, packetPath }: LaneTarget,
  armedLane: GauntletArmedLane | undefined,
  /** Finds the id of the agent that a text names. Rejects when there is none. */
  resolveAgentId: (text: string) => Promise<string>,
): Promise<StatedReview> {
  const written = packetFieldFromMarkdown(packet, "review_policy");
  // Case doesn't matter: “Adversarial” counts as “adversarial”. The refusal below still quotes the
  // text as written.
  const policy = written?.toLowerCase();
  if (
    written !== undefined &&
    policy !== GAUNTLET_REVIEW_POLICY &&
    policy !== GAUNTLET_REVIEW_POLICY_NONE
  ) {
    throw refusal(
      `packet declares unsupported review_policy '${singleLine(written)}' — the supported values are 'adversarial' and 'none'; remove the field or correct it.`,
    );
  }
  // What gets here is either “none” or no field at all. Both mean no review on a lane that isn't
  // armed, and both are refused on one that is.
  if (policy !== GAUNTLET_REVIEW_POLICY) {
    if (!armedLane?.armed) return { reviewPolicy: GAUNTLET_REVIEW_POLICY_NONE };
    const change =
      policy === undefined
        ? "no longer declares 'review_policy: adversarial'"
        : "now declares 'review_policy: none'";
    throw refusal(
      `${laneId} is ARMED for adversarial review by dispatch ${armedLane.armedDispatchId} (adversary ${armedLane.adversary}), but packet ${packetPath} ${change}. Restore the declaration, or record an explicit operator gauntlet_stand_down first — a gauntlet is never stood down by a line going missing or quietly changing.`,
    );
  }

  const declared = packetFieldFromMarkdown(packet, "adversary") ?? "";
  // Whatever the reason for a rejection, it becomes undefined and ends in the one refusal below.
  const adversary = await resolveAgentId(declared).catch(() => undefined);
  if (adversary === undefined) {
    throw refusal(
      "packet declares review_policy: adversarial without a configured 'adversary:' agent id — name the exact agents.json id of the adversary.",
    );
  }
  // The resolved id is compared, not the declared text, so another way of naming the same agent
  // doesn't get past this.
  if (adversary === agent) {
    throw refusal(
      `declared adversary ${adversary} is the agent being dispatched — an agent cannot review its own work.`,
    );
  }
  // The owner may be somebody other than the agent being dispatched, so this is a separate check.
  // A packet without an owner skips it.
  const owner = packetFieldFromMarkdown(packet, "Owner");
  if (owner !== undefined && adversary === safeAgentSlug(owner)) {
    throw refusal(
      `declared adversary ${adversary} is the packet owner ${owner} — the adversary must be distinct from the owner.`,
    );
  }
  return { reviewPolicy: GAUNTLET_REVIEW_POLICY, adversary };
}

/**
 * Returned and not thrown, so that the `throw` stands at the call and TypeScript narrows the types
 * after it.
 */
function refusal(reason: string): Error {
  return new Error(`dispatch refused: ${reason}`);
}
