/*
 * Words the check of a board's record for the Record page, as one figure for the entries checked
 * and one for the breaks found. `checkedFigure` and `breaksFigure` take the same verdict. Once a
 * check has run, both draw on `breaksOf`, the first for its tone and the second for the whole
 * figure, while `chainCheckSentence` supplies the first one's long hint. The functions keep no
 * state between calls.
 */
import type { EventChainCheck } from "../../common/board/boardRecord.js";
import type { RecordVerdict } from "../../common/board/recordVerdict.js";
import { eventChainTexts } from "../board/eventChainProblem.js";
import type { Tone } from "../components/ui/tone.js";
import { groupedCountNoun } from "../lib/shortTexts.js";
import type { RecordCheck } from "./checkRecord.js";

/** What the Record page knows about the check of the board's record. */
export type ChainCheckVerdict =
  | { state: "not-run" | "checking" }
  | { state: "unavailable"; sentence: string }
  | ({ state: "checked" } & RecordCheck);

export const chainCheckNeedsBoard =
  "Open a board in the installed Ostrand app to check its entries.";
export const chainCheckFailed =
  "We couldn't check this board's entries because its log couldn't be read. Nothing was changed. Make sure the board folder is still available, then try again.";

/**
 * `tone` is left out when a result needs no emphasis, so callers must expect it to be absent.
 */
interface ChainFigure {
  value: string;
  hint: string;
  tone?: Tone;
}

/** The figure, such as "441 entries checked", with the result as a sentence. */
export function checkedFigure(verdict: ChainCheckVerdict): ChainFigure & { label: string } {
  // The dash stands for "no number", which keeps a check that hasn't finished or couldn't run
  // apart from a real count of 0.
  const none = { value: "—", label: "entries checked" };
  switch (verdict.state) {
    case "not-run":
      return { ...none, hint: "Not checked yet." };
    case "checking":
      return { ...none, hint: "Checking the entries on this board…" };
    case "unavailable":
      return { ...none, hint: verdict.sentence };
    case "checked": {
      const { check, outcome } = verdict;
      // Taking the tone from `breaksOf` keeps the two figures from showing one outcome in
      // different tones.
      const { tone } = breaksOf(outcome, check);
      // The order of the spreads matters: `none` supplies the dash, and a count replaces it only
      // if the records verify. A failed check with `checked: 3` therefore keeps the dash, so no
      // number suggests that it passed.
      return {
        ...none,
        ...(check.recordsValid && {
          value: check.checked.toLocaleString(),
          label: check.checked === 1 ? "entry checked" : "entries checked",
        }),
        hint: chainCheckSentence(outcome, check),
        ...(tone && { tone }),
      };
    }
  }
}

export function breaksFigure(verdict: ChainCheckVerdict): ChainFigure {
  switch (verdict.state) {
    case "not-run":
      return { value: "—", hint: "run Verify to check" };
    case "checking":
      return { value: "—", hint: "checking…" };
    case "unavailable":
      return { value: "—", hint: "the check could not run" };
    case "checked":
      return breaksOf(verdict.outcome, verdict.check);
  }
}

/**
 * Gives "0" only for a valid chain. Kinds that don't locate a break get a dash, since they don't
 * show that there are none. `alarm` marks missing or broken entries, `pending` a cut-off write or
 * unrecorded tasks; an empty or unanchored record gets no tone.
 */
function breaksOf(outcome: RecordVerdict, { checked }: EventChainCheck): ChainFigure {
  switch (outcome.kind) {
    case "valid":
      return {
        value: "0",
        hint: `recompute passed over ${groupedCountNoun(checked, "entry", "entries")}`,
      };
    case "nothing":
      return { value: "—", hint: "no chained entries to check" };
    case "unanchored":
      return {
        value: "—",
        hint:
          checked === 1
            ? "the entry checked out — the end-marker does not match it"
            : "entries checked out — the end-marker does not match them",
      };
    case "cut-off":
      return { value: "—", hint: "the last write was cut off", tone: "pending" };
    case "missing":
      return { value: "—", hint: "entries are missing", tone: "alarm" };
    case "unrecorded":
      return { value: "—", hint: eventChainTexts.unrecordedReadout, tone: "pending" };
    case "broken":
      // The check names one position, so the figure is "1" however many entries follow it, or a
      // dash if the position is null.
      return {
        value: outcome.brokenAt === null ? "—" : "1",
        hint: `chain breaks at line ${(outcome.brokenAt ?? 0) + 1} — review`,
        tone: "alarm",
      };
  }
}

function chainCheckSentence(
  outcome: RecordVerdict,
  { checked, length }: Pick<EventChainCheck, "checked" | "length">,
): string {
  switch (outcome.kind) {
    case "valid":
      return `${chainIntactSentence(checked)} The check covers the board's event log, not the messages below.`;
    case "nothing":
      // The verdict covers two cases that `length` tells apart: 0 means an empty log, while 3 with
      // nothing checked means that there are entries but none carries a link.
      return length === 0
        ? "There are no entries on this board yet, so there is nothing to check. Start a task and its first entry will appear here."
        : "No entry on this board carries a linked record, so none of them could be checked. Entries written from now on are checked.";
    case "unanchored":
      return "The entries on this board checked out, but the record of where the chain ends does not match them, so the board cannot be shown complete. This does not say an entry was changed.";
    case "cut-off":
      return "The last write to this board's record was cut off, as by a crash. The entries before it still line up.";
    case "missing":
      return "Entries that were on this board's record are missing. This check changed nothing. If you didn't remove them yourself, restore the record from a backup.";
    case "unrecorded":
      return eventChainTexts.unrecorded;
    case "broken":
      // The position counts from 0 and is grouped for reading, so 1233 becomes "1,234" in a locale
      // that groups with commas.
      return `Line ${((outcome.brokenAt ?? 0) + 1).toLocaleString()} of this board's record doesn't match what was written, so an entry was changed, reordered or removed after it was recorded. This check changed nothing. Review the entries from that point on before relying on them.`;
  }
}

/** Says what an intact chain proves and what it doesn't. */
export function chainIntactSentence(count: number | undefined): string {
  // Undefined and 0 both give the wording without a number, so the sentence never speaks of 0
  // checked entries.
  const checked = count
    ? `Checked ${groupedCountNoun(count, "entry", "entries")} on this board`
    : "Checked this board's entries";
  return `${checked}: the entries still line up — nothing shows as changed, reordered or removed. A record rewritten whole would line up too, so this does not say nothing changed, and it doesn't show who wrote them.`;
}
