import type { EventLockDiagnosis } from "../../common/board/boardRecord.js";
import { HOLDER_NOT_RUNNING } from "../../common/board/recognisedTexts.js";

/** Texts for the banners about a board that can't be written. */

export const BANNER_RECHECK_MS = 20_000;

/**
 * True only if the holder of the lock is known to have ended. On another computer, that can't be
 * checked.
 */
export function isDeadHolderLock(
  diagnosis: Pick<EventLockDiagnosis, "locked" | "holderAlive"> | null,
): boolean {
  return diagnosis?.locked === true && diagnosis.holderAlive === false;
}

/** Turns the note about a holder that has ended into a sentence. Any other note stays as it is. */
export function lockNoteText(note: string): string {
  const text = note.trim();
  if (!text.toLowerCase().startsWith(HOLDER_NOT_RUNNING)) return text;
  const rest = text.slice(HOLDER_NOT_RUNNING.length);
  const isLocal = /^ here\b/i.test(rest);
  const reason = (isLocal ? rest.slice(" here".length) : rest)
    .trim()
    .replace(/^[—–;,:]\s+/, "")
    .replace(/^\(([^()]*)\)$/, "$1")
    .trim();
  const sentence = reason.charAt(0).toUpperCase() + reason.slice(1);
  const ended = sentence === "" || /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
  return [isLocal ? "Checked on this computer only." : "", ended].filter(Boolean).join(" ");
}
