/**
 * Rules for text that goes into one line of a packet, a signal block or a record. Agents write this
 * text, and it may be a megabyte long, so every function here must take linear time.
 */

/** Turns each run of white space, including line breaks, into one space. */
export function singleLine(value: string): string {
  return value.replace(/\s+/g, " ").trim();
}

/** The trimmed text of a required field. Line breaks inside it are kept. */
export function requireString(value: unknown, field: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "") throw new Error(`${field} must be a non-empty string`);
  return text;
}

/**
 * These characters change the reading direction, even of a sentence in which the text is quoted.
 */
const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

export function withoutDirections(text: string): string {
  return text.replace(DIRECTION_MARKS, "");
}

/** A text from a record. Undefined if there is none. */
export function wordsOrAbsent(value: unknown): string | undefined {
  return typeof value === "string" ? withoutDirections(value) : undefined;
}

/** Makes a value safe for a signal block: it can't break its line or close the block's fence. */
export function escapeSignalValue(value: string | undefined): string {
  return singleLine(value ?? "").replaceAll("```", "'''");
}

/** White space, invisible format characters, and four separators that Unicode counts as neither. */
const ACTION_EDGE = /[\p{White_Space}\p{Cf}\x1c-\x1f]/u;

/**
 * An action in the form in which it is compared with the operator's own. Without this, an invisible
 * character at either end would let a false `accept` pass as another word.
 */
export function cleanSignalAction(value: string): string {
  const characters = [...singleLine(value)];
  const first = characters.findIndex((character) => !ACTION_EDGE.test(character));
  const last = characters.findLastIndex((character) => !ACTION_EDGE.test(character));
  return first === -1 ? "" : characters.slice(first, last + 1).join("");
}

/** A reference without the punctuation that followed it in its sentence. */
export function cleanEvidenceRef(value: string): string {
  return withoutEndPunctuation(singleLine(value));
}

export function withoutEndPunctuation(text: string): string {
  let end = text.length;
  while (end > 0 && ")].,;".includes(text.charAt(end - 1))) end -= 1;
  return text.slice(0, end).trim();
}

/**
 * Lower-case letters and digits, joined by single hyphens. Cutting may leave a hyphen at the end;
 * other programs build the same names, so it stays.
 */
export function slugOfText(text: string, maxLength: number): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, maxLength);
}

/** A count from an untrusted record. Undefined rather than 0 when the value isn't a valid count. */
export function numericOrUndefined(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : undefined;
}

const MISLEADING_CHARACTERS =
  /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069\p{Cs}]/gu;

/** A file name without characters that could break or reorder the sentence around it. */
export function shownName(name: string): string {
  return name.replace(MISLEADING_CHARACTERS, "\ufffd");
}

/** The same order on every platform, so that refusals always name the same file. */
export function byCodePoint(a: string, b: string): number {
  let at = 0;
  while (at < a.length && at < b.length) {
    const left = a.codePointAt(at) ?? 0;
    const right = b.codePointAt(at) ?? 0;
    if (left !== right) return left - right;
    at += left > 0xffff ? 2 : 1;
  }
  return a.length - b.length;
}

const collator = /* @__PURE__ */ new Intl.Collator();

/**
 * The order of lists that people read. Names that the collation treats as equal still get a fixed
 * order.
 */
export function byCollation(a: string, b: string): number {
  return collator.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}

const fixedCollator = /* @__PURE__ */ new Intl.Collator("en");

/** The same order on every machine, for lists that are hashed, packed or decided by. */
export function byFixedCollation(a: string, b: string): number {
  return fixedCollator.compare(a, b);
}
