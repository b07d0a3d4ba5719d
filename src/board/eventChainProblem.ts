/*
 * Sorts the state of the board's record into three kinds of problem and holds the texts for them.
 * `eventChainProblem` makes the choice by way of `recordVerdictOf`, and
 * `eventChainDispatchRefusal` turns that choice into the reason for not starting an agent. Both
 * return null if they have nothing to object to.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { recordVerdictOf } from "../../common/board/recordVerdict.js";

/**
 * Why the board's record can't be trusted. `changed`: an entry differs from what was written.
 * `unconfirmed`: all entries are intact, but something around them doesn't fit, as after a crash.
 */
type EventChainProblem = "unreadable" | "changed" | "unconfirmed";

/**
 * Allows for a snapshot that isn't there yet or that lacks its chain.
 */
type ChainView = Partial<Pick<OpsSnapshot, "eventChain">> | null;

/**
 * Null doesn't prove that the record was verified, because a missing snapshot gives null too.
 * Callers that need proof must look at the snapshot itself.
 */
export function eventChainProblem(snapshot: ChainView): EventChainProblem | null {
  const eventChain = snapshot?.eventChain;
  if (!eventChain || eventChain.status === "verified") return null;
  // Gets nothing but the chain, so other parts of the snapshot can't influence the result.
  const { kind } = recordVerdictOf({ eventChain });
  if (kind === "unreadable") return "unreadable";
  // Whatever is neither unreadable nor broken ends up as "unconfirmed", since a verified chain has
  // already returned above.
  return kind === "broken" ? "changed" : "unconfirmed";
}

/** There is no text for an unconfirmed record here, because each page uses its own. */
export const eventChainTexts = {
  unreadable: {
    headline: "Couldn't check the board's record",
    changed: "Task controls can't be used until it can be checked",
    action: "Try again",
  },
  unreadableCaption: "not read",
  unreadableReadout: "record not read",
  changedReadout: "an entry doesn't match",
  changedTile: "Entry doesn't match",
  unrecordedReadout: "started tasks aren't on this record",
  unrecorded:
    "Some tasks of this board were started without an entry on this record. If you copied them from another board, their entries are on that board's record. If not, entries are missing: if a backup has them, close Ostrand and put its .tavrin/events* and .corvane-events* files back; they replace what was recorded since. Otherwise you can go on working here, but only a new board gets a whole record.",
  changedGuardPanel:
    "An entry on the board’s record doesn’t match what was written, so its guard decisions aren’t shown.",
  changedAcpPanel:
    "An entry on the board’s record doesn’t match what was written, so this activity isn’t shown.",
  unreadableChip: "Record not read",
  changedChip: "A record entry doesn't match",
  unreadableControls:
    "Controls unavailable. Ostrand can't confirm whether new work on this task is paused, because the board's record couldn't be read. Nothing was changed.",
  changedControls:
    "Controls unavailable. Ostrand can't confirm whether new work on this task is paused, because an entry on the board's record doesn't match what was written. Nothing was changed.",
  unreadableDispatch:
    "Dispatch refused: Ostrand can't confirm whether new work on this task is paused, because the board's record couldn't be read. Nothing was sent to the agent. Try again.",
  changedDispatch:
    "Dispatch refused: Ostrand can't confirm whether new work on this task is paused, because an entry on the board's record doesn't match what was written. Nothing was sent to the agent.",
} as const;

/**
 * Refuses for an unreadable record or a changed entry, where a pause could be missed. A chain
 * judged "broken", for example, becomes "changed" and gives `changedDispatch`. An unconfirmed
 * record doesn't refuse, and neither does a missing snapshot.
 */
export function eventChainDispatchRefusal(snapshot: ChainView): string | null {
  const problem = eventChainProblem(snapshot);
  if (problem === "unreadable") return eventChainTexts.unreadableDispatch;
  return problem === "changed" ? eventChainTexts.changedDispatch : null;
}
