/** Words that carry the meaning of a text. Decisions, returns and rules are compared by them. */

const STOP_WORDS = new Set(
  (
    "a an and any are as at be but by do for from if in is it its of on or should that the this " +
    "to was we what when where which will with you your our i vs versus"
  ).split(" "),
);

/** Each word once. Only the letters a to z, digits and underscores form words. */
export function contentTokens(text: string): string[] {
  const words = text.toLowerCase().match(/[a-z0-9_]{3,}/g) ?? [];
  return [...new Set(words)].filter((word) => !STOP_WORDS.has(word));
}

/** The share of the needle's words that occur in the text, from 0 to 1. */
export function tokenOverlap(needle: string, text: string): number {
  const wanted = contentTokens(needle);
  if (wanted.length === 0) return 0;
  const present = new Set(contentTokens(text));
  return wanted.filter((token) => present.has(token)).length / wanted.length;
}
