/**
 * Characters that nobody sees, or that change how their neighbours are shown: controls, formats and
 * direction marks, line separators, private and unassigned code points, halves of pairs, and
 * letters and marks without a picture.
 */
const HIDDEN =
  /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Co}\p{Cn}\p{Cs}\u{115F}\u{1160}\u{3164}\u{FFA0}]|\u{34F}|[\u{180B}-\u{180F}]|[\u{FE00}-\u{FE0F}]|[\u{E0100}-\u{E01EF}]/gu;

/** Somebody else's words as they can be shown without disguise. */
export function displayText(text: string): string {
  return text.replace(HIDDEN, "");
}

/** What names an account is refused when it isn't, and never cleaned: two could then read alike. */
export function isDisplaySafe(text: string): boolean {
  return displayText(text) === text;
}

/**
 * The text with each hidden character written as its code, such as `[U+202E]`, for whoever is about
 * to approve it. Line breaks and tabs stay.
 */
export function withHiddenAsCodes(text: string): string {
  return text.replace(HIDDEN, (character) =>
    character === "\n" || character === "\t" ? character : `[${codeOf(character)}]`,
  );
}

function codeOf(character: string): string {
  const code = character.codePointAt(0) ?? 0;
  return `U+${code.toString(16).toUpperCase().padStart(4, "0")}`;
}
