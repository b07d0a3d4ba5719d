import { PRIVATE_KEY_BEGIN, PRIVATE_KEY_END } from "../../common/lib/credentialForms.js";
import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import { sanitizeLog, sanitizeLogTail } from "../lib/redaction.js";

/**
 * The end of a run's output as it may be shown: all of it, or its last lines that say something.
 * A credential is known by its beginning or by its name, and the tail is cut anywhere, so whatever
 * may have lost its beginning goes first.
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

/** A key that ends here without having begun. */
function withoutCutKey(tail: string): string {
  const end = PRIVATE_KEY_END.exec(tail);
  if (!end || tail.slice(0, end.index).search(PRIVATE_KEY_BEGIN) !== -1) return tail;
  return tail.slice(end.index + end[0].length);
}
