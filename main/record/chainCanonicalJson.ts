import type { JsonObject, JsonValue } from "../../common/lib/json.js";

/** Deeper values are refused, because hashing them would exceed the call stack. */
const MAX_DEPTH = 2000;

/**
 * The text over which the hashes of the record are computed: JSON without white space, with members
 * sorted by the UTF-16 code units of their keys. All programs that write to a board create the same
 * text, so it must never change.
 *
 * Members are written one by one. A sorted object would put keys such as "10" first and lose
 * `__proto__`.
 */
export function chainCanonicalJson(value: JsonValue | undefined): string {
  return textOf(value, 0);
}

/** The same for a record, without its own hash. */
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
