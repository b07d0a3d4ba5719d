/*
 * Tests the policy check on real git repositories. Before each test, a repository `shop` is made
 * in a folder of its own, and copyWithPolicy prepares a copy of it and puts the policy there. Most
 * tests then change the copy and compare the outcome of enforceWorkspacePolicy. The last two call
 * violationsOf directly with invented names, since they need no repository of their own.
 */
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { prepareWorkspace } from "../copies/agentBridge.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { enforceWorkspacePolicy, policyNotChecked, violationsOf } from "./scopePolicy.js";

let folder: TestFolder;
let shop: TestRepository;
beforeEach(() => {
  // With showUntrackedFiles set to `no`, a plain `git status` leaves out new files. The tests
  // below still expect such files to be judged.
  folder = makeTestFolder("[user]\nname = Ana\nemail = a@b.c\n[status]\nshowUntrackedFiles = no\n");
  shop = makeTestRepository(path.join(folder.path, "shop"), {
    "secrets/key.env": "the key\nthat opens\nthe door\n",
    "src/a.ts": "1\n",
  });
});
afterEach(() => folder.remove());

/**
 * Leaves the policy uncommitted. With undefined, the copy gets no policy file at all, which
 * differs from an empty policy.
 */
async function copyWithPolicy(policy: unknown): Promise<TestRepository> {
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  const copy = repositoryAt(workspace);
  if (policy !== undefined) copy.write({ ".corvane/policy.json": JSON.stringify(policy) });
  return copy;
}

it("judges a moved file by its old name, committed and uncommitted work alike", async () => {
  // The new name `other.env` is allowed here, so the violation can come only from the old name
  // below `secrets`.
  const copy = await copyWithPolicy({
    deniedPaths: ["secrets/**"],
    allowedPaths: ["src/**", "other.env"],
    allowedBranches: ["cv/*"],
    maxChangedFiles: 1,
  });
  copy.git("mv", "secrets/key.env", "other.env");
  copy.git("commit", "--quiet", "--message", "Move");
  copy.write({ "notes/new file.txt": "" });
  // The move has two names but counts once, and the policy file doesn't count: with the new note
  // that makes 2, one more than allowed. The committed change is described as part of a merge, the
  // uncommitted one by its name alone.
  expect(await enforceWorkspacePolicy(copy.top)).toEqual({
    schemaVersion: "corvane-policy.v1",
    workspace: copy.top,
    allowed: false,
    violations: [
      {
        kind: "outside_allowed",
        detail: "'notes/new file.txt' is outside allowedPaths",
        path: "notes/new file.txt",
      },
      {
        kind: "denied_path",
        detail:
          "a merge into main would change 'secrets/key.env', which matches a deniedPaths pattern",
        path: "secrets/key.env",
      },
      { kind: "too_many_files", detail: "changed 2 files, exceeds maxChangedFiles (1)" },
    ],
    changedFileCount: 2,
    branch: "cv/codex/TASK-1",
    policyPresent: true,
  });
});

it("allows everything without a policy file", async () => {
  const copy = await copyWithPolicy(undefined);
  copy.write({ "secrets/more": "" });
  // Without a policy, the changes aren't even observed, so the count stays 0 despite the new file.
  expect(await enforceWorkspacePolicy(copy.top)).toMatchObject({
    allowed: true,
    changedFileCount: 0,
    policyPresent: false,
  });
});

it("counts everything in a folder that isn't a copy", async () => {
  const copy = repositoryAt(shop.top);
  copy.write({ ".corvane/policy.json": "{}" });
  // The two are the files with which the repository was made. The policy file isn't among them.
  expect(await enforceWorkspacePolicy(shop.top)).toMatchObject({ changedFileCount: 2 });
});

it("sees a submodule that moved, although the settings hide it", async () => {
  const library = makeTestRepository(path.join(folder.path, "library"));
  // Git refuses by default to clone a submodule from a local path, hence the setting here and at
  // the update below.
  shop.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library.top, "lib");
  shop.git("config", "--file", ".gitmodules", "submodule.lib.ignore", "all");
  shop.commit({});
  const copy = await copyWithPolicy({ deniedPaths: ["lib"] });
  copy.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "update", "--init");
  // A commit inside the submodule moves it away from the commit that the copy has recorded, which
  // `ignore = all` keeps out of git's usual status and diff.
  repositoryAt(path.join(copy.top, "lib")).commit({ planted: "" });
  expect((await enforceWorkspacePolicy(copy.top)).violations).toMatchObject([{ path: "lib" }]);
});

describe("a policy file that can't be used", () => {
  // `*a` repeated 3000 times has 6000 characters, above the limit of 4096. The long note has
  // exactly 1024 * 1024 letters, so the JSON around it takes the file over 1 MB.
  it.each([
    ["must contain a JSON object", []],
    ["policy.maxChangedFiles must be a non-negative integer", { maxChangedFiles: "5" }],
    ["policy.maxChangedFiles must be a non-negative integer", { maxChangedFiles: 2.5 }],
    ["policy.allowedPaths must be an array of non-empty strings", { allowedPaths: ["  "] }],
    ["policy.deniedPaths must be an array of non-empty strings", { deniedPaths: [3] }],
    ["policy.deniedPaths has a pattern of more than 4096", { deniedPaths: ["*a".repeat(3000)] }],
    ["policy.json is larger than 1 MB", { note: "x".repeat(1024 * 1024) }],
  ])("%s", async (message, policy) => {
    const copy = await copyWithPolicy(policy);
    await expect(enforceWorkspacePolicy(copy.top)).rejects.toThrow(message);
  });

  it("is neither a pass nor a violation", async () => {
    const copy = await copyWithPolicy("x");
    // Replaces the policy with an empty file, which isn't JSON, so the failure comes from parsing
    // and not from the check for an object.
    copy.write({ ".corvane/policy.json": "" });
    const refusal = enforceWorkspacePolicy(copy.top);
    await expect(refusal).rejects.toThrow(/^unreadable policy config .*policy\.json: /);
    expect(policyNotChecked(copy.top, "why")).toMatchObject({
      allowed: false,
      violations: [],
      policyPresent: true,
      error: "why",
    });
  });
});

it("reports a name only once when it is denied and also outside the allowed paths", async () => {
  const policy = {
    allowedPaths: ["src/**"],
    deniedPaths: ["src/secret/**"],
    allowedBranches: ["cv/*"],
    maxChangedFiles: null,
  };
  const violations = await violationsOf(policy, "HEAD", ["src/secret/k"], 1);
  expect(violations.map(({ kind }) => kind)).toEqual(["branch", "denied_path"]);
});

it("lets other work run while it judges by very many patterns, and gives up in the end", async () => {
  // 1000 patterns and 30,000 names make up to 30 million comparisons, far more than fit into the
  // limit of one second.
  const deniedPaths = Array.from({ length: 1000 }, (_, n) => `**/*a*b*${n}*c`);
  const policy = { allowedPaths: [], deniedPaths, allowedBranches: [], maxChangedFiles: null };
  const files = Array.from({ length: 30_000 }, (_, n) => `src/part-${n}/abababab.c`);
  // The timer can fire only when the judging gives way to the event loop. If it held the thread
  // until it gave up, this would stay at 0.
  let turns = 0;
  const timer = setInterval(() => {
    turns += 1;
  }, 1);
  const judged = violationsOf(policy, "lane", files, files.length, { limitMs: 1000 });
  await expect(judged).rejects.toThrow(
    "judging 30000 changed files by 1000 patterns took longer than 1 s",
  );
  clearInterval(timer);
  expect(turns).toBeGreaterThan(5);
});
