/** Any JSON value. A member that is undefined isn't written. */
export type JsonValue = null | boolean | number | string | JsonValue[] | JsonObject;

export interface JsonObject {
  [member: string]: JsonValue | undefined;
}

/** Whether the value is an object, and neither null nor an array. */
export function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function isTextOrNull(value: unknown): value is string | null {
  return value === null || isText(value);
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Whether the value is a string of at least one character, blanks included. */
export function isNonEmptyText(value: unknown): value is string {
  return isText(value) && value !== "";
}

/** Whether the value is a string with more than blanks in it. */
export function isNonBlankText(value: unknown): value is string {
  return isText(value) && value.trim() !== "";
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

/** The value if it is an object, else an empty one. */
export function membersOf(value: unknown): JsonObject {
  return isJsonObject(value) ? value : {};
}

/** The objects in a list; empty for anything else. */
export function objectsIn(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isJsonObject) : [];
}

/** The strings in a list; empty for anything else. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}

/**
 * Agents write most of what is parsed. A text of millions of empty lists would take minutes and all
 * memory, and no honest file or record comes near this length.
 */
export const JSON_MAX_LENGTH = 16 * 1024 * 1024;

/** For callers that report what is wrong with the text. */
export function parseJsonOrThrow(text: string): JsonValue {
  if (text.length > JSON_MAX_LENGTH) throw new RangeError("longer than 16 MiB");
  return JSON.parse(text);
}

/** The parsed text, or undefined when it isn't valid JSON. */
export function parseJson(text: string): JsonValue | undefined {
  try {
    return parseJsonOrThrow(text);
  } catch {
    return undefined;
  }
}

/**
 * Whether a text names a member twice in one object. Programs then take the last value, while people
 * read the first. `value` is the parsed text.
 */
export function repeatsMember(text: string, value: JsonValue): boolean {
  // Nearly every text was written like this, and then the value has all of its members.
  if (JSON.stringify(value) === text) return false;
  const open: Set<unknown>[] = [];
  let string = "";
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (character === "{") open.push(new Set());
    if (character === "}") open.pop();
    if (character === '"') {
      const end = endOfString(text, at);
      string = text.slice(at, end + 1);
      at = end;
    }
    if (character !== ":") continue;
    const members = open.at(-1);
    const member = parseJson(string);
    if (members?.has(member)) return true;
    members?.add(member);
  }
  return false;
}

function endOfString(text: string, start: number): number {
  let end = start;
  let escapes: number;
  do {
    end = text.indexOf('"', end + 1);
    if (end === -1) return text.length;
    escapes = 0;
    while (text[end - 1 - escapes] === "\\") escapes += 1;
  } while (escapes % 2 === 1);
  return end;
}

/**
 * A string as it is, any other value as JSON. `String` isn't used because it throws on
 * `{"toString":1}`.
 */
export function textOfJson(value: JsonValue): string {
  return typeof value === "string" ? value : JSON.stringify(value);
}

/** The layout of all JSON files that people read too. Other programs write some of them alike. */
export function prettyJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** The value if it is a string, even an empty one. */
export function textOrAbsent(value: unknown): string | undefined {
  return isText(value) ? value : undefined;
}

/** The value if it is a string, else an empty one. */
export function textOrEmpty(value: unknown): string {
  return isText(value) ? value : "";
}

/** The value if it is a string, even an empty one. */
export function textOrNull(value: unknown): string | null {
  return isText(value) ? value : null;
}

export function nonEmptyTextOrNull(value: unknown): string | null {
  return isNonEmptyText(value) ? value : null;
}

/** The trimmed string; undefined when nothing is left or the value isn't a string. */
export function trimmedText(value: unknown): string | undefined {
  return isText(value) ? value.trim() || undefined : undefined;
}
