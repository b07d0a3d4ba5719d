import { DONT_DO_LABELS_RE } from "../../../common/board/packet/newTask.js";
import { contentTokens } from "../../../common/lib/contentTokens.js";
import { isDistinct, isPhrase, normalizeForMatch } from "./matchText.js";

/**
 * Finds out what a task's "Don't do" line rules out, in the forms in which a return may mention it.
 */

/** The text after the "Don't do" label. Undefined if there is no label or nothing after it. */
export function stripDontDoPrefix(text: string): string | undefined {
  const rest = text.replace(DONT_DO_LABELS_RE, "");
  return rest === text ? undefined : rest.trim() || undefined;
}

/** Whether the text is long enough to be searched for without matching nearly everything. */
export function isTestableDontDo(text: string): boolean {
  return isPhrase(normalizeForMatch(text)) || isDistinct(contentTokens(text));
}

/** Also returns the line without its first word, so that "add a cache" matches "added a cache". */
export function dontDoAlternatives(line: string): string[] {
  const text = stripDontDoPrefix(line);
  if (text === undefined) return [];
  const rest = /^\S+\s+(.*)$/s.exec(text)?.[1];
  return rest !== undefined && isTestableDontDo(rest) ? [text, rest] : [text];
}
