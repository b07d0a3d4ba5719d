import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { planMerge } from "./laneMerge.js";

test("a repository that lies where another keeps its copies is the operator's all the same", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  makeTestRepository(path.join(folder.path, "shop"));
  const fork = makeTestRepository(path.join(folder.path, "shop-worktrees/fork"), { a: "a" });
  fork.git("checkout", "--quiet", "-b", "lane");
  fork.commit({ b: "b" });
  const commit = fork.git("rev-parse", "HEAD");
  fork.git("checkout", "--quiet", "main");
  const plan = await planMerge({ repository: fork.top, commit }, { commit: null, checkout: null });
  expect(plan).toMatchObject({ into: "main", obstacle: null, changes: [{ paths: ["b"] }] });
});
