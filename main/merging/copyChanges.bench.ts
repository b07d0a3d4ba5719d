/*
 * Measures four operations that must stay fast in large repositories: observing changes, reading
 * content beyond a commit, planning a merge and judging names against a policy. Each benchmark
 * compares two durations and returns their ratio, so the limit depends less on the speed of the
 * machine. The folders are filled while the describe blocks are collected, before anything is
 * timed, and are removed after their block.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, describe } from "vitest";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { readContentBeyond } from "../copies/copyContent.js";
import { OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { violationsOf } from "../verify/scopePolicy.js";
import { observeChanges } from "./copyChanges.js";
import { planMerge } from "./mergePlan.js";

const FILES = 100_000;

// The state after a build without an ignore file.
describe("a copy with 100,000 untracked files", () => {
  const folder = makeTestFolder();
  afterAll(async () => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"));
  const copy = path.join(folder.path, "shop-worktrees", "copy");
  shop.git("worktree", "add", "--quiet", "-b", "lane", copy);
  const commit = shop.git("rev-parse", "HEAD");
  for (let index = 0; index < FILES; index += 1) {
    // Spreads the files over 1,000 folders of 100 each: index 1234 goes to part-234. The first
    // 1,000 indexes meet each folder once, so a folder is made just for those.
    const place = path.join(copy, "build", `part-${index % 1000}`);
    if (index < 1000) mkdirSync(place, { recursive: true });
    writeFileSync(path.join(place, `file-${index}.js`), "");
  }

  benchLimit("observing its changes, against git alone", 5, async () => {
    // The status output names all 100,000 files, so the bare git commands need a large output
    // limit too.
    const atMost = OBSERVE_MAX_BUFFER;
    const gitAlone = async () => {
      await runGit(copy, ["diff", "--name-status", "-z", "main...HEAD"], { atMost });
      await runGit(copy, ["status", "--porcelain", "-z", "--untracked-files=all"], { atMost });
    };
    // The medians come back in the order of the functions. The zeros are fallbacks for missing
    // elements of the array.
    const [observedMs = 0, gitMs = 0] = await medianMs(
      () => observeChanges({ folder: copy, commit, origin: { commit, checkout: null } }),
      gitAlone,
    );
    return observedMs / gitMs;
  });
});

describe("a copy with 30,000 files", () => {
  const folder = makeTestFolder();
  afterAll(async () => folder.remove());
  const shop = path.join(folder.path, "shop");
  for (let index = 0; index < 30_000; index += 1) {
    const place = path.join(shop, `part-${index % 300}`);
    if (index < 300) mkdirSync(place, { recursive: true });
    writeFileSync(path.join(place, `file-${index}.js`), `${index}\n`.repeat(500));
  }

  benchLimit("what its commit doesn't hold, against git status", 30, async () => {
    // Making the repository is slow, but happens outside the two functions that are timed.
    const { git } = makeTestRepository(shop, {});
    const commit = git("rev-parse", "HEAD");
    const [readMs = 0, statusMs = 0] = await medianMs(
      () => readContentBeyond({ folder: shop, commit, origin: null }),
      () => runGit(shop, ["status", "--porcelain"]),
    );
    return readMs / statusMs;
  });
});

describe("a repository in which git has stored 6,000 objects one by one", () => {
  const folder = makeTestFolder();
  afterAll(async () => folder.remove());
  // Both repositories get the same 6,000 files and the same later commit. They differ in how git
  // stores the objects of the first commit.
  const shops = ["single", "packed"].map((name) => {
    const shop = makeTestRepository(path.join(folder.path, name));
    const files = Array.from({ length: 6000 }, (_, index) => [
      `part-${index % 60}/file-${index}.js`,
      `${index}\n`.repeat(1000),
    ]);
    shop.commit(Object.fromEntries(files));
    // Packing comes before the commit on the lane, so the few objects of that commit lie loose in
    // both repositories and don't affect the comparison.
    if (name === "packed") shop.git("gc", "--quiet", "--prune=now");
    shop.git("checkout", "--quiet", "-b", "lane");
    shop.commit({ "part-1/file-1.js": "changed\n" });
    shop.git("checkout", "--quiet", "main");
    return { repository: shop.top, commit: shop.git("rev-parse", "lane") };
  });

  benchLimit("planning a merge there, against one where they lie in a pack", 1.5, async () => {
    const [singleMs = 0, packedMs = 0] = await medianMs(
      ...shops.map((shop) => () => planMerge(shop, null)),
    );
    return singleMs / packedMs;
  });
});

describe("a policy over many names", () => {
  const policy = {
    allowedPaths: ["src/**", "**/*.js", "docs/*.md"],
    deniedPaths: ["secrets/**", "*.pem", "**/private/**/*.key"],
    allowedBranches: [],
    maxChangedFiles: null,
  };
  const names = Array.from({ length: 2 * FILES }, (_, index) => `node_modules/p${index}/lib/a.js`);
  const judge = (files: string[]) => async () => violationsOf(policy, "lane", files, files.length);

  // Twice the names should take about twice the time. A cost that grew with the square would give
  // a ratio near 4 and break the limit.
  benchLimit("200,000 against 100,000", 2.5, async () => {
    const [allMs = 0, halfMs = 0] = await medianMs(judge(names), judge(names.slice(0, FILES)));
    return allMs / halfMs;
  });
});
