/*
 * Asks planMerge about clones that lack part of their objects, and about a repository whose path
 * looks like that of another one's copy. The clones come from a local origin that hands out
 * objects on request. No merge is made: the tests look only at the plan, or at the refusal that
 * says what to fetch.
 */
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../repository/testing/testRepository.js";
import { planMerge } from "./mergePlan.js";

/** A repository, and what clones it without the texts of earlier commits. */
function makeOrigin() {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const origin = makeTestRepository(path.join(folder.path, "origin"), { a: "1\n2\n3\n" });
  // The first lets a clone leave out objects, and the second lets it ask for a single one by its
  // id later.
  for (const name of ["allowFilter", "allowAnySHA1InWant"]) {
    origin.git("config", `uploadpack.${name}`, "true");
  }
  const cloneInPart = () => {
    const clone = repositoryAt(path.join(folder.path, "clone"));
    origin.git("clone", "--quiet", "--filter=blob:none", `file://${origin.top}`, clone.top);
    return clone;
  };
  return { origin, cloneInPart };
}

test("what a clone without all files lacks for a merge is fetched as the refusal says", async () => {
  const { origin, cloneInPart } = makeOrigin();
  origin.git("branch", "release");
  origin.commit({ a: "1\n2\n3\n4\n" });
  origin.git("checkout", "--quiet", "release");
  origin.commit({ a: "0\n2\n3\n" });
  const clone = cloneInPart();
  // Checking out each branch fetches its version of a. Only the version in their common commit is
  // still missing, and merging the two needs it.
  clone.git("checkout", "--quiet", "main");
  const commit = clone.git("rev-parse", "main");
  clone.git("checkout", "--quiet", "release");
  const plan = () => planMerge({ repository: clone.top, commit }, null);
  const { message } = await plan().then(Object, (error: Error) => error);
  const [, command = ""] = /“git (.+)”/.exec(message) ?? [];
  // Runs the command just as the refusal words it. One branch changes the first line and the other
  // adds a fourth, so the merge then has no conflict.
  clone.git(...command.split(" "));
  expect(await plan()).toMatchObject({ conflicts: [], changes: [{ paths: ["a"] }] });
});

test("such a clone needs nothing for a merge that others' commits don't touch", async () => {
  const { origin, cloneInPart } = makeOrigin();
  const clone = cloneInPart();
  clone.git("checkout", "--quiet", "-b", "lane");
  clone.commit({ b: "b" });
  const commit = clone.git("rev-parse", "HEAD");
  clone.git("checkout", "--quiet", "main");
  // The pull fetches the text of the last commit only, so those of the first two stay missing, and
  // the plan must do without them.
  for (const a of ["1", "2", "3"]) origin.commit({ a });
  clone.git("pull", "--quiet");
  const plan = await planMerge({ repository: clone.top, commit }, null);
  expect(plan).toMatchObject({ obstacle: null, changes: [{ paths: ["b"] }] });
});

test("a repository that lies where another keeps its copies is the operator's all the same", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  makeTestRepository(path.join(folder.path, "shop"));
  const fork = makeTestRepository(path.join(folder.path, "shop-worktrees/fork"), { a: "a" });
  fork.git("checkout", "--quiet", "-b", "lane");
  fork.commit({ b: "b" });
  const commit = fork.git("rev-parse", "HEAD");
  fork.git("checkout", "--quiet", "main");
  const plan = await planMerge({ repository: fork.top, commit }, null);
  expect(plan).toMatchObject({ into: "main", obstacle: null, changes: [{ paths: ["b"] }] });
});
