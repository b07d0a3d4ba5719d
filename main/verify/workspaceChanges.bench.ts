/*
 * Builds one large repository on disk, once, and times git and the observer against it, then times
 * a scope policy over names that exist only in memory. The first group needs `copy`, which
 * beforeAll sets; the second needs neither the folder nor the repository.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, bench, describe } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { OBSERVE_MAX_BUFFER, runGit } from "./bridgeGit.js";
import { violationsOf } from "./scopePolicy.js";
import { observeChanges, STATUS_LIST } from "./worktreeChanges.js";

/**
 * A copy with 100,000 untracked files, as after an install without an ignore file. Observing it should
 * cost at most twice what git alone costs, and judging twice the names about twice the time.
 */

const FILES = 100_000;
let folder: TestFolder;
let copy: string;

beforeAll(() => {
  folder = makeTestFolder();
  copy = path.join(folder.path, "copy");
  const { git } = makeTestRepository(copy);
  git("checkout", "--quiet", "-b", "lane");
  for (let index = 0; index < FILES; index += 1) {
    const place = path.join(copy, "node_modules", `package-${index % 1000}`);
    // The first 1,000 rounds meet each remainder once and so make all the folders. File 1000 goes
    // back to package-0, which exists by then, and each folder ends up with 100 files.
    if (index < 1000) mkdirSync(place, { recursive: true });
    writeFileSync(path.join(place, `file-${index}.js`), "");
  }
}, 120_000);
afterAll(() => folder.remove());

describe("the changes of a copy with 100,000 untracked files", () => {
  bench("git alone", async () => {
    const atMost = OBSERVE_MAX_BUFFER;
    await runGit(copy, ["diff", "--name-status", "-z", "main...HEAD"], { atMost });
    await runGit(copy, STATUS_LIST, { atMost });
  });
  bench("observed", async () => {
    await observeChanges(copy, "lane");
  });
});

describe("a policy over many names", () => {
  const policy = {
    allowedPaths: ["src/**", "**/*.js", "docs/*.md"],
    deniedPaths: ["secrets/**", "*.pem", "**/private/**/*.key"],
    allowedBranches: [],
    maxChangedFiles: null,
  };
  // Built outside the benches, so that making the names isn't timed. `half` is the start of the
  // same list, which leaves length as the only difference between the two runs.
  const names = Array.from({ length: 2 * FILES }, (_, index) => `node_modules/p${index}/lib/a.js`);
  const half = names.slice(0, FILES);
  bench("100,000", () => void violationsOf(policy, "lane", half, half.length));
  bench("200,000", () => void violationsOf(policy, "lane", names, names.length));
});
