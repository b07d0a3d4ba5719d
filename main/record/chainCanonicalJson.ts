import type { JsonObject, JsonValue } from "../../common/lib/json.js";

/** Deeper values are refused: no reader could hash them within its call stack. */
const MAX_DEPTH = 2000;

/**
 * The text of a JSON value over which the record's chain is hashed: no white space, members in
 * the order of their keys' UTF-16 code units. Every program that writes a board forms the same
 * text, so not one character of it may change.
 *
 * The members are written one by one. Filling a sorted object instead would move keys such as
 * "10" to the front and lose `__proto__`.
 */
export function chainCanonicalJson(value: JsonValue | undefined): string {
  return textOf(value, 0);
}

/** The same text of a record without its own hash. */
export function chainCanonicalRecord(record: JsonObject): string {
  return objectText(record, 0, "chainHash");
}

function textOf(value: JsonValue | undefined, depth: number): string {
  if (value === null || value === undefined) return "null";
  if (typeof value !== "object") return JSON.stringify(value);
  if (depth >= MAX_DEPTH) throw new RangeError("The value is nested too deeply for the record.");
  if (!Array.isArray(value)) return objectText(value, depth);
  return `[${value.map((element) => textOf(element, depth + 1)).join(",")}]`;
}

function objectText(object: JsonObject, depth: number, omitted?: string): string {
  let text = "";
  for (const key of Object.keys(object).sort()) {
    const value = object[key];
    if (value === undefined || key === omitted) continue;
    text += `${text && ","}${JSON.stringify(key)}:${textOf(value, depth + 1)}`;
  }
  return `{${text}}`;
}
