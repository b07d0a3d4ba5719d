/*
 * Fixes the exact text that `signingCanonicalJson` writes and the messages with which it refuses
 * values, because signatures depend on each byte.
 */
import { expect, it } from "vitest";
import { signingCanonicalJson } from "./signingCanonicalJson.js";

// The emoji key checks the sorting: its first code unit, d83d, is below ff61, but its code point
// is above.
it.each([
  [{ b: 1, a: [true, null, "x"] }, '{"a":[true,null,"x"],"b":1}'],
  [{ é: 1, z: 2, ab: 3, a: 4 }, '{"a":4,"ab":3,"z":2,"\\u00e9":1}'],
  [{ "😀": 1, "｡": 2 }, '{"\\uff61":2,"\\ud83d\\ude00":1}'],
  ['\t\n"\\/\x1f\x7f\u00a0\ud800', '"\\t\\n\\"\\\\/\\u001f\\u007f\\u00a0\\ud800"'],
  [[-0, -7, 1e21], "[0,-7,1000000000000000000000]"],
  [{}, "{}"],
])("writes %j", (value, text) => {
  expect(signingCanonicalJson(value)).toBe(text);
});

it.each([
  [[1, 2, 1.5], "canonicalJson: non-integer number is not supported"],
  [{ a: Number.POSITIVE_INFINITY }, "canonicalJson: non-finite number"],
  [{ a: undefined }, "canonicalJson: unsupported value of type undefined"],
])("refuses %j", (value, refusal) => {
  expect(() => signingCanonicalJson(value)).toThrow(refusal);
});
