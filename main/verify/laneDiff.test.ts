/*
 * Checks the diff of an agent's copy against real git repositories. A fresh `shop` with two
 * committed files and a workspace prepared from it await each test, which changes the copy and
 * compares the answer with expected entries or with git's own output. The last tests cover what
 * happens around a diff: commits made at the same time, and a git that hangs.
 */
import { execFile, execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { pause } from "../platform/heldFiles.js";
import { runGit } from "../repository/git/runner.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { computeLaneDiff, LANE_DIFF_PATCH_CAP } from "./laneDiff.js";

let folder: TestFolder;
let shop: TestRepository;
let copy: TestRepository;
beforeEach(async () => {
  // Settings of the operator that an agent could use to hide what it did.
  folder = makeTestFolder(
    '[user]\nname = Ana\nemail = a@b.c\n[color]\nui = always\n[diff]\nexternal = true\n[diff "same"]\ntextconv = echo same; true\n',
  );
  shop = makeTestRepository(path.join(folder.path, "shop"), {
    "B.txt": "one\ntwo\nthree\n",
    "a.txt": "1\n",
  });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  copy = repositoryAt(workspace);
});
afterEach(() => folder.remove());

const diff = () => computeLaneDiff({ workspacePath: copy.top });

it("is empty for an untouched copy", async () => {
  expect(await diff()).toEqual({
    schemaVersion: "corvane-lane-diff.v1",
    workspace: copy.top,
    branch: "cv/codex/TASK-1",
    base: shop.git("rev-parse", "HEAD"),
    stat: "",
    files: [],
    patch: "",
    truncated: false,
    patchSha256: createHash("sha256").digest("hex"),
    uncommitted: false,
  });
});

it("shows committed, staged and untracked work, whatever settings and attributes say", async () => {
  copy.commit({ ".gitattributes": "*.txt diff=same\n", "a.txt": "2\n" });
  // Staged but not committed. The content stays the same, so git pairs both names as a rename and
  // the entry keeps the old one in `from`.
  copy.git("mv", "B.txt", "c.txt");
  copy.write({ "new folder/x": "" });
  const { files, patch, uncommitted } = await diff();
  expect(files).toEqual([
    { path: ".gitattributes", status: "A" },
    { path: "a.txt", status: "M" },
    { path: "c.txt", status: "R", from: "B.txt" },
    { path: "new folder/x", status: "??" },
  ]);
  expect(patch).toContain("\n-1\n+2\n");
  expect(uncommitted).toBe(true);
});

it("shows an edit of the same length that came right after the index was written", async () => {
  copy.write({ "a.txt": "1\n" });
  copy.git("add", "a.txt");
  // Still two bytes, so the size doesn't give the edit away. Git reads the file again only while
  // its timestamp isn't older than that of the index.
  copy.write({ "a.txt": "2\n" });
  // A second later a copy of the index would look newer than the edit.
  await pause(1100);
  expect((await diff()).files).toEqual([{ path: "a.txt", status: "M" }]);
});

it("cuts a long patch and digests all of it", async () => {
  // With its plus sign each line takes six characters in the patch, so there are about 780,000,
  // above the cap of 512,000.
  copy.commit({ "long.txt": `${"line\n".repeat(130_000)}` });
  const whole = copy.git("diff", "--no-ext-diff", "--no-color", "main");
  const { patch, truncated, patchSha256 } = await diff();
  expect(truncated).toBe(true);
  expect(patch).toBe(whole.slice(0, LANE_DIFF_PATCH_CAP));
  // The digest covers the patch with its last line break, which `whole` lacks.
  expect(patchSha256).toBe(createHash("sha256").update(`${whole}\n`).digest("hex"));
});

it("refuses a list that it couldn't read whole", async () => {
  copy.commit({ "long.txt": "line\n".repeat(1_000_000) });
  await expect(diff()).rejects.toThrow(
    /^git diff .* wrote more than 4 MB, more than Ostrand reads/,
  );
});

// A request that isn't an object counts as an empty path, so nothing follows the colon in the
// first message.
it.each([
  [undefined, "workspacePath must be an absolute path: "],
  [{ workspacePath: "shop" }, "workspacePath must be an absolute path: shop"],
  [{ workspacePath: "/none" }, "workspace does not exist: /none"],
])("refuses %j", async (request, message) => {
  await expect(computeLaneDiff(request)).rejects.toThrow(message);
});

it("refuses git's own folder", async () => {
  // This path is absolute and exists, so only the question to git can refuse it.
  const workspacePath = path.join(shop.top, ".git");
  await expect(computeLaneDiff({ workspacePath })).rejects.toThrow("not a git worktree");
});

it("never makes a commit of the agent fail", async () => {
  mkdirSync(path.join(copy.top, "many"));
  for (let n = 0; n < 500; n += 1) writeFileSync(path.join(copy.top, "many", `${n}`), `${n}`);
  copy.commit({});
  // Touching the files makes their entries in the index stale, which gives each refresh much to
  // read. A diff that held the lock of the agent's index meanwhile would make `git add` or `git
  // commit` fail, and the script end with 1.
  const script = `for n in $(seq 40); do touch many/*; echo n$n > a.txt; git add a.txt && git commit -qm "$n" || exit 1; done`;
  let running = true;
  const commits = promisify(execFile)("sh", ["-c", script], { cwd: copy.top }).finally(() => {
    running = false;
  });
  // The flag is cleared when the script fails too, so this loop ends either way.
  while (running) await diff();
  await expect(commits).resolves.toMatchObject({ stderr: "" });
}, 60_000);

it.skipIf(process.platform === "win32")("ends when git waits on a pipe for ever", async () => {
  // Opening a pipe to read it blocks until somebody writes to it, and nobody does.
  execFileSync("mkfifo", [path.join(copy.top, ".gitignore")]);
  vi.useFakeTimers({ toFake: ["setTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // The expectation is attached before the clock moves. Otherwise the rejection would come while
  // nothing handles it.
  const refused = expect(runGit(copy.top, ["status"])).rejects.toThrow("no answer in time");
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  await refused;
});
