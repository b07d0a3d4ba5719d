/**
 * Rules for text that goes into one line of a packet, a signal block or a record. What the other
 * side wrote can be a megabyte of anything, so none of these may take more than linear time.
 */

/** Every run of white space, line breaks included, becomes one space; the ends are trimmed. */
export function singleLine(value: string): string {
  return value.replace(/\s+/g, " ").trim();
}

/** The trimmed text of a required field; its inner line breaks stay. */
export function requireString(value: unknown, field: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (text === "") throw new Error(`${field} must be a non-empty string`);
  return text;
}

/** A value that can neither break its line nor close the block's fence. */
export function escapeSignalValue(value: string | undefined): string {
  return singleLine(value ?? "").replaceAll("```", "'''");
}

/** White space, invisible format characters and the four separators that count as neither. */
const ACTION_EDGE = /[\p{White_Space}\p{Cf}\x1c-\x1f]/u;

/**
 * An action as it is compared with the operator's own acts. An invisible character at either end
 * must not make `accept` another word.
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
 * Lower-case letters and digits, joined by single hyphens. The cut may leave a hyphen at the end;
 * other programs make the same names, so it stays.
 */
export function slugOf(text: string, maxLength: number): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, maxLength);
}

/** The pattern that matches exactly this text. */
export function literally(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
}

/** A count from an untrusted record; absent when nobody can vouch for it, never 0 instead. */
export function numericOrUndefined(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : undefined;
}

const MISLEADING_CHARACTERS =
  /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069\p{Cs}]/gu;

/** A file name that can neither break nor reorder the sentence around it. */
export function shownName(name: string): string {
  return name.replace(MISLEADING_CHARACTERS, "\ufffd");
}

/** Makes refusals name the same file on every platform. */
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

const collator = new Intl.Collator();

/** The order for people, and for the part that is read when not everything can be. It is total. */
export function byCollation(a: string, b: string): number {
  return collator.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}

const fixedCollator = new Intl.Collator("en");

/** The same on every machine, for what is decided or packed in this order. */
export function byFixedCollation(a: string, b: string): number {
  return fixedCollator.compare(a, b);
}
