/** What a JSON text can hold. An absent member is one that isn't written. */
export type JsonValue = null | boolean | number | string | JsonValue[] | JsonObject;

export interface JsonObject {
  [member: string]: JsonValue | undefined;
}

/** An object, and neither null nor an array. */
export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

/** The members of an object; none of anything else. */
export function membersOf(value: unknown): JsonObject {
  return isJsonObject(value) ? value : {};
}

/** The objects of a list; none of anything else. */
export function objectsIn(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}

/** The texts of a list; none of anything else. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}

/**
 * Agents write most of what is parsed, and millions of empty lists cost minutes and all memory. No
 * honest file or record comes near this length.
 */
export const JSON_MAX_LENGTH = 16 * 1024 * 1024;

/** For callers that say what is wrong with the text. */
export function parseJsonOrThrow(text: string): JsonValue {
  if (text.length > JSON_MAX_LENGTH) throw new RangeError("longer than 16 MiB");
  return JSON.parse(text);
}

/** The parsed text, or undefined when it isn't JSON. */
export function parseJson(text: string): JsonValue | undefined {
  try {
    return parseJsonOrThrow(text);
  } catch {
    return undefined;
  }
}

/** A text as it is, any other value as JSON writes it: `String` fails on `{"toString":1}`. */
export function textOfJson(value: JsonValue): string {
  return typeof value === "string" ? value : JSON.stringify(value);
}

/** A member's text; absent when it holds anything else. */
export function textOrAbsent(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The same without the blanks at both ends; absent when nothing is left. */
export function filledText(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim() || undefined : undefined;
}
