import { byCodePoint } from "../../common/lib/signalText.js";

/**
 * The text over which signatures are made. The hosted service creates the same bytes, which differ
 * from those of `JSON.stringify`: keys are sorted by code point, only whole numbers are allowed,
 * and everything except printable ASCII is escaped. The board's record and planned roadmaps use
 * other formats.
 */
export function signingCanonicalJson(value: unknown): string {
  if (value === null || typeof value === "boolean") return String(value);
  if (typeof value === "string") return encodeCanonicalString(value);
  if (typeof value === "number") return encodeInteger(value);
  if (Array.isArray(value)) return `[${value.map(signingCanonicalJson).join(",")}]`;
  if (typeof value !== "object") {
    throw new Error(`canonicalJson: unsupported value of type ${typeof value}`);
  }
  const members = Object.entries(value)
    .sort(([a], [b]) => byCodePoint(a, b))
    .map(([key, member]) => `${encodeCanonicalString(key)}:${signingCanonicalJson(member)}`);
  return `{${members.join(",")}}`;
}

function encodeInteger(value: number): string {
  if (!Number.isFinite(value)) throw new Error("canonicalJson: non-finite number");
  if (!Number.isInteger(value)) {
    throw new Error("canonicalJson: non-integer number is not supported");
  }
  return BigInt(value).toString();
}

const SHORT_ESCAPES: Readonly<Record<string, string>> = {
  "\b": "\\b",
  "\t": "\\t",
  "\n": "\\n",
  "\f": "\\f",
  "\r": "\\r",
  '"': '\\"',
  "\\": "\\\\",
};

function encodeCanonicalString(text: string): string {
  const escaped = text.replace(
    /["\\]|[^\x20-\x7e]/g,
    (unit) => SHORT_ESCAPES[unit] ?? `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
  return `"${escaped}"`;
}
