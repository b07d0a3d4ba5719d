/*
 * Plans merges in real repositories whose layout could mislead planMerge: a clone that lacks file
 * contents, and a repository in a folder named like another's place for copies.
 */
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../repository/testing/testRepository.js";
import { planMerge } from "./laneMerge.js";

test("what a clone without all files lacks for a merge is fetched as the refusal says", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const origin = makeTestRepository(path.join(folder.path, "origin"), { a: "1\n2\n3\n" });
  origin.git("branch", "release");
  origin.commit({ a: "1\n2\n3\n4\n" });
  origin.git("checkout", "--quiet", "release");
  // The branches change different ends of the file, so they merge without a conflict, but only
  // with the content of their common ancestor at hand.
  origin.commit({ a: "0\n2\n3\n" });
  // Without these settings the origin wouldn't serve a filtered clone, or single objects by their
  // hash.
  for (const name of ["allowFilter", "allowAnySHA1InWant"]) {
    origin.git("config", `uploadpack.${name}`, "true");
  }
  const clone = repositoryAt(path.join(folder.path, "clone"));
  origin.git("clone", "--quiet", "--filter=blob:none", `file://${origin.top}`, clone.top);
  // Checking out both branches fetches their versions of `a`. That of the common ancestor is still
  // absent.
  clone.git("checkout", "--quiet", "main");
  const commit = clone.git("rev-parse", "main");
  clone.git("checkout", "--quiet", "release");
  const plan = () => planMerge({ repository: clone.top, commit }, null);
  const { message } = await plan().then(Object, (error: Error) => error);
  // Takes the command out of the refusal and runs it as it stands, so the advice itself is tested.
  const [, command = ""] = /“git (.+)”/.exec(message) ?? [];
  clone.git(...command.split(" "));
  expect(await plan()).toMatchObject({ conflicts: [], changes: [{ paths: ["a"] }] });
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
