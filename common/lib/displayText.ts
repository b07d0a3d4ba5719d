/**
 * Characters that are invisible or change how others are shown: control and format characters,
 * direction marks, line separators, private and unassigned code points, lone surrogates, and blank
 * letters and marks.
 */
const HIDDEN =
  /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Co}\p{Cn}\p{Cs}\u{115F}\u{1160}\u{3164}\u{FFA0}]|\u{34F}|[\u{180B}-\u{180F}]|[\u{FE00}-\u{FE0F}]|[\u{E0100}-\u{E01EF}]/gu;

/** Untrusted text without characters that could disguise it. */
export function displayText(text: string): string {
  return text.replace(HIDDEN, "");
}

/**
 * Text that identifies an account must pass this check and isn't cleaned, because cleaning could
 * make two accounts look alike.
 */
export function isDisplaySafe(text: string): boolean {
  return displayText(text) === text;
}

/**
 * The text with each hidden character shown as its code, such as `[U+202E]`, for the operator to
 * approve. Line breaks and tabs are kept.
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
