import { PRIVATE_KEY_BEGIN, PRIVATE_KEY_END } from "../../common/lib/credentialForms.js";
import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import { sanitizeLog, sanitizeLogTail } from "../lib/cleanOutput.js";

/**
 * Makes the end of a run's output safe to show: all of it, or only its last `lineCount` lines that
 * aren't empty. Credentials are recognized by their beginning or their name. The output may have
 * been cut in the middle of one, so text that could be the rest of a credential is removed first.
 */
export function cleanRunTail(tail: string | null | undefined, lineCount?: number): string {
  const whole = withoutCutKey(withoutCutStart(tail ?? ""));
  return lineCount === undefined ? sanitizeLog(whole) : sanitizeLogTail(whole, lineCount);
}

function withoutCutStart(tail: string): string {
  if (tail.length < RUN_TAIL_MAX_CHARS) return tail;
  const nextLines = tail.slice(tail.indexOf("\n") + 1);
  const isOneLine = nextLines === tail || nextLines.trim() === "";
  return isOneLine ? tail.trimStart().replace(/^\S+/, "") : nextLines;
}

/** Removes the end of a private key whose beginning was cut off. */
function withoutCutKey(tail: string): string {
  const end = PRIVATE_KEY_END.exec(tail);
  if (!end || tail.slice(0, end.index).search(PRIVATE_KEY_BEGIN) !== -1) return tail;
  return tail.slice(end.index + end[0].length);
}
