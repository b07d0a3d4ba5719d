/*
 * Compares `pathGlob` with a plain translation into regular expressions, limits the processor time
 * for patterns with many wildcards, and reads a table of examples through `pathPattern`.
 */
import { describe, expect, it } from "vitest";
import { measureProcessorTime } from "../../common/lib/testing/processorTime.js";
import { branchGlob, pathGlob } from "./globMatch.js";
import { pathPattern } from "./scopePolicy.js";

/**
 * A simple implementation of the rules, for comparison. It is too slow for patterns from others.
 */
function asRegularExpression(pattern: string): RegExp {
  const source = pattern.replaceAll(/\*\*\/|\*\*|\*|\?|[.]/g, (part) => {
    const meanings = { "**/": "(?:.*/)?", "**": ".*", "*": "[^/]*", "?": "[^/]", ".": "\\." };
    return meanings[part as keyof typeof meanings];
  });
  return new RegExp(`^${source}$`, "s");
}

it("agrees with a simple implementation for every short pattern and name", () => {
  const words = (letters: readonly string[], length: number): string[] =>
    length === 0
      ? [""]
      : words(letters, length - 1).flatMap((word) => letters.map((l) => word + l));
  // This gives 3 + 9 + 27 + 81 + 243 = 363 names, each of which is tried with 780 patterns of up
  // to four parts.
  const names = [1, 2, 3, 4, 5].flatMap((length) => words(["a", "b", "/"], length));
  // Collects all disagreements, so that a failure lists every pattern and name at once.
  const wrong: string[] = [];
  for (const pattern of [1, 2, 3, 4].flatMap((length) =>
    words(["a", "?", "*", "**", "/"], length),
  )) {
    const [matches, expected] = [pathGlob(pattern), asRegularExpression(pattern)];
    wrong.push(
      ...names
        .filter((name) => matches(name) !== expected.test(name))
        .map((n) => `${pattern} ${n}`),
    );
  }
  expect(wrong).toEqual([]);
});

it("takes no longer for a pattern that is made to be slow", () => {
  const spent = measureProcessorTime();
  expect(pathGlob(`${"**/".repeat(60)}x`)("a/".repeat(2000))).toBe(false);
  expect(branchGlob(`${"*a".repeat(60)}b`)("a".repeat(4000))).toBe(false);
  expect(spent()).toBeLessThan(1000);
});

describe("a list of path patterns", () => {
  // Each row has a pattern, paths that it matches and paths that it doesn't. A bare name such as
  // `secrets` matches at any depth, along with what lies below it, while `src/lib/` and `/src`
  // match only from the top.
  it.each([
    ["*.pem", ["site.pem", "certs/site.pem"], ["site.pem/x"]],
    ["secrets/**", ["secrets/a/b.env"], ["secrets", "Secrets/a"]],
    ["**/*.env", ["x.env", "a/b/x.env"], ["x.envs"]],
    [" ./src\\** ", ["src/a", "src/a/b"], ["a/src/b"]],
    ["secrets", ["secrets", "secrets/a/b", "a/secrets/b"], ["secrets.md", "my-secrets/a"]],
    ["src/lib/", ["src/lib/a", "src/lib/a/b"], ["src/a", "a/src/lib/b", "src/library"]],
    ["/src", ["src/a/b"], ["a/src/b"]],
    ["build*/", ["build1/a"], ["rebuild/a"]],
    ["src/*", ["src/a"], ["src/a/b"]],
    ["a?c", ["abc", "x/a\nc"], ["ac", "a/c"]],
  ])("reads %j", (pattern, matching, others) => {
    const { matches } = pathPattern(pattern);
    expect(matching.filter((name) => !matches(name))).toEqual([]);
    expect(others.filter(matches)).toEqual([]);
  });
});
