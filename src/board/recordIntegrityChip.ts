/*
 * Chooses the short text and tone that tell whether the board's record is intact. A snapshot is
 * reduced to one verdict, which picks a fixed entry from a table. Without a snapshot, the read
 * error decides between a failed read and one still under way.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { RecordVerdict } from "../../common/board/recordVerdict.js";
import type { Tone } from "../components/ui/tone.js";
import { shownVerdictOf } from "./chainHead.js";
import { eventChainTexts } from "./eventChainProblem.js";

interface Readout {
  text: string;
  tone: Tone;
  /** What the operator can do about it. */
  advice?: string;
}

const UNCONFIRMED: Readout = { text: "chain unverifiable", tone: "alarm" };
/**
 * The key type makes the compiler demand an entry for every verdict, so a new kind can't go
 * without a text.
 */
const READOUTS: Record<RecordVerdict["kind"] | "unreadable", Readout> = {
  valid: { text: "chain verified ✓", tone: "verified" },
  nothing: { text: "no linked entries yet", tone: "faint" },
  unrecorded: {
    text: eventChainTexts.unrecordedReadout,
    tone: "pending",
    advice: eventChainTexts.unrecorded,
  },
  missing: { text: "entries are missing", tone: "alarm" },
  broken: { text: eventChainTexts.changedReadout, tone: "alarm" },
  unanchored: UNCONFIRMED,
  "cut-off": UNCONFIRMED,
  unreadable: { text: eventChainTexts.unreadableReadout, tone: "alarm" },
};

/** A few words on whether the board's record is intact. */
export function recordIntegrityChip(ops: OpsSnapshot | null, readError: string | null): Readout {
  // An error counts only while there is no snapshot. Once there is one, its verdict is shown.
  if (!ops) {
    return readError === null ? { text: "verifying chain…", tone: "faint" } : READOUTS.unreadable;
  }
  return READOUTS[shownVerdictOf(ops)];
}
