import { DONT_DO_LABELS_RE } from "../../../common/board/packet/newTask.js";
import { contentTokens } from "../../../common/lib/contentTokens.js";
import { isDistinct, isPhrase, normalizeForMatch } from "./matchText.js";

/** What a "Don't do" line of a task rules out, in the forms in which a return may name it. */

/** The text behind the label. Nothing when the label is missing or stands alone. */
export function stripDontDoPrefix(text: string): string | undefined {
  const rest = text.replace(DONT_DO_LABELS_RE, "");
  return rest === text ? undefined : rest.trim() || undefined;
}

/** Long enough to be found in a return without finding everything. */
export function isTestableDontDo(text: string): boolean {
  return isPhrase(normalizeForMatch(text)) || isDistinct(contentTokens(text));
}

/** Without its first word too, so that "add a cache" also finds "added a cache". */
export function dontDoAlternatives(line: string): string[] {
  const text = stripDontDoPrefix(line);
  if (text === undefined) return [];
  const rest = /^\S+\s+(.*)$/s.exec(text)?.[1];
  return rest !== undefined && isTestableDontDo(rest) ? [text, rest] : [text];
}
