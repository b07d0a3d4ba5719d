/*
 * Builds the errors with which lane actions are refused. The exported functions for single cases
 * word the reason and pass it to `laneRefusal`, which adds the verb and the error code that they
 * share. Reasons taken from records go through `singleLine` before they enter a message.
 */
import type { FormerAssignee, HeldLane } from "../../../common/board/lanes.js";
import { endSentence } from "../../../common/lib/endSentence.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { singleLine } from "../../../common/lib/signalText.js";

/** Refusals that all lane checks share. The caller throws them; `verb` names the refused action. */

const atPosition = (position: number | undefined) =>
  position === undefined ? "" : ` at chain #${position}`;

/**
 * "HOLD" with the reason "no lane." gives "HOLD refused: no lane." The reason brings its own full
 * stop, since none is added.
 */
export function laneRefusal(verb: string, reason: string): RefusalError {
  return new RefusalError("LANE_REFUSED", `${verb} refused: ${reason}`);
}

export function heldVerbRefusal(
  verb: string,
  held: Pick<HeldLane, "laneId" | "level" | "reason"> & { chainPosition?: number },
): Error {
  // With position 12 the text has " at chain #12" after the level; without a position that part is
  // left out. `endSentence` comes last because the RELEASE sentence follows the reason directly.
  return laneRefusal(
    verb,
    `lane ${held.laneId} is HELD at ${held.level}${atPosition(held.chainPosition)} — ${endSentence(singleLine(held.reason))} RELEASE with a typed reason before ${verb}.`,
  );
}

/**
 * `assertLaneFree` needs this before it looks for holds: an unverifiable projection has empty
 * lists, in which a held lane would look free.
 */
export function laneControlUnverifiableRefusal(verb: string): Error {
  return laneRefusal(
    verb,
    `lane-control state is UNVERIFIABLE because the event chain cannot be validated. Repair or restore the chain before changing lane autonomy.`,
  );
}

export function formerAssigneeRefusal(
  verb: string,
  former: Omit<FormerAssignee, "chainPosition"> & { chainPosition?: number },
): Error {
  return laneRefusal(
    verb,
    `${former.formerAgent} is a FORMER assignee for ${former.taskId}${atPosition(former.chainPosition)}; the recorded assignee is ${former.assignedAgent}. Operator REASSIGN reason: ${singleLine(former.reason)}.`,
  );
}

/**
 * Concerns whether a review is required at all. The next refusal concerns the state of the reviews
 * themselves.
 */
export function gauntletArmingUnverifiableRefusal(verb: string): Error {
  return laneRefusal(
    verb,
    `adversarial-review ARMING is UNVERIFIABLE because the event chain's arming projection cannot be validated. A dispatch that dropped or contradicted a declared review_policy is never read as "not required" — restore the chain, or record an explicit operator stand-down.`,
  );
}

export function gauntletUnverifiableRefusal(verb: string): Error {
  return laneRefusal(
    verb,
    `gauntlet state is UNVERIFIABLE because the event chain's gauntlet projection cannot be validated. Restore the chain before recording gauntlet acts — an unreadable record is never "reviewed" and never "not required".`,
  );
}
