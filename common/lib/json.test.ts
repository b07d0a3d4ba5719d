import { expect, test } from "vitest";
import { JSON_MAX_LENGTH, parseJson, parseJsonOrThrow } from "./json.js";

test("a text that is too long is not parsed", () => {
  const lists = `[[]${",[]".repeat(JSON_MAX_LENGTH / 3)}]`;
  expect(parseJson(lists)).toBeUndefined();
  expect(() => parseJsonOrThrow(lists)).toThrow("longer than 16 MiB");
  expect(parseJson("[[],[]]")).toEqual([[], []]);
});
