import type { EventLockDiagnosis } from "../../common/board/boardRecord.js";
import { HOLDER_NOT_RUNNING } from "../../common/board/boardTexts.js";

/** What the banners say of a board that can't be written. */

export const BANNER_RECHECK_MS = 20_000;

/** A holder that can't be judged from here is never taken for dead. */
export function isDeadHolderLock(
  diagnosis: Pick<EventLockDiagnosis, "locked" | "holderAlive"> | null,
): boolean {
  return diagnosis?.locked === true && diagnosis.holderAlive === false;
}

/** Why the holder is gone, as a sentence. What is known of a living one stays as it is. */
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
