/*
 * Runs makeBranch against real repositories in a folder that each test gets anew. shopWith can
 * first put something below `.git` where the branch, its lock or its log belongs, and returns a
 * function that tries to make the branch. The tests then look at what git knows and at a file
 * outside that must keep its text.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { makeTestFolder, makeTestRepository, type TestFolder } from "../testing/testRepository.js";
import { branchMadeAt } from "./branchAge.js";
import { makeBranch } from "./newBranch.js";

let folder: TestFolder;
let outside: string;
beforeEach(() => {
  folder = makeTestFolder();
  outside = path.join(folder.path, "outside");
});
afterEach(() => folder.remove());

const BRANCH = "cv/codex/TASK-0007";

/**
 * `file` is relative to `.git`. Its parent folders are made first, so `put` only has to make the
 * last part.
 */
async function shopWith(file: string | null, put: (place: string) => unknown = () => {}) {
  const shop = makeTestRepository(path.join(folder.path, "shop"));
  if (file !== null) {
    const place = path.join(shop.top, ".git", file);
    mkdirSync(path.dirname(place), { recursive: true });
    put(place);
  }
  const head = await shop.head();
  return { shop, head, make: () => makeBranch(shop.top, BRANCH, head) };
}

test("a new branch is one that git knows, with the time at which it was made", async () => {
  const { shop, head, make } = await shopWith(null);
  expect(await make()).toBe(true);
  expect(shop.git("rev-parse", BRANCH)).toBe(head);
  expect(shop.git("reflog", "--format=%gs", BRANCH)).toContain("Created from");
  // A time of null would become 0 here and fail as well.
  expect(Math.abs(Date.now() - Number(await branchMadeAt(shop.top, BRANCH)))).toBeLessThan(60_000);
  expect(await make()).toBe(false);
  // Packing removes the branch's own file, so pathPresent no longer finds it. The second refusal
  // has to come from git's answer, which isTaken reads.
  shop.git("pack-refs", "--all");
  expect(await make()).toBe(false);
});

test.each<[what: string, file: string, put: (place: string) => unknown]>([
  ["a link", `refs/heads/${BRANCH}`, (place) => symlinkSync(outside, place)],
  ["a folder", `refs/heads/${BRANCH}`, (place) => mkdirSync(place)],
  ["git's lock", `refs/heads/${BRANCH}.lock`, (place) => writeFileSync(place, "")],
  ["a link for its log", `logs/refs/heads/${BRANCH}`, (place) => symlinkSync(outside, place)],
])("nothing is written where %s has the branch's place", async (_, file, put) => {
  const { make } = await shopWith(file, put);
  // By now a link leads to a real file, and whoever writes through it would replace "mine".
  writeFileSync(outside, "mine");
  expect(await make()).toBe(false);
  expect(readFileSync(outside, "utf8")).toBe("mine");
});

test("a branch that stands in the way of every lane is named", async () => {
  const { shop, make } = await shopWith(null);
  shop.git("branch", "cv");
  // No file called cv is left in refs/heads, so the name can only come from git's message.
  shop.git("pack-refs", "--all");
  await expect(make()).rejects.toThrow(
    "while one is called cv. Rename that one (“git branch -m cv",
  );
});
