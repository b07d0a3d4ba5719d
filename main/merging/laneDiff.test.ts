/*
 * Checks computeLaneDiff, which reports what an agent's copy would bring into the operator's
 * branch, against real git repositories. Before each test a shop repository with two files is
 * made, and from it a copy on a branch of its own. The tests change either side with git commands
 * and then compare the reported files, patch, conflicts and names to leave out. Some pass an
 * origin as well, which holds what was noted before the agent worked. The last two tests cover git
 * running beside the agent's commits and git that never answers.
 */
import { execFile, execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { prepareWorkspace } from "../copies/agentBridge.js";
import { noteOfCheckout, readCheckout } from "../copies/checkoutSettings.js";
import { pause } from "../platform/heldFiles.js";
import { runGit } from "../repository/git/runner.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { computeLaneDiff, LANE_DIFF_PATCH_CAP } from "./laneDiff.js";

let folder: TestFolder;
let shop: TestRepository;
let copy: TestRepository;
beforeEach(async () => {
  // Settings of the operator that an agent could use to hide its changes.
  folder = makeTestFolder(
    '[user]\nname = Ana\nemail = a@b.c\n[color]\nui = always\n[diff]\nexternal = true\n[diff "same"]\ntextconv = echo same; true\n',
  );
  shop = makeTestRepository(path.join(folder.path, "shop"), {
    "B.txt": "one\ntwo\nthree\n",
    "a.txt": "1\n",
  });
  // The copy is made as for a real agent, on the branch cv/codex/TASK-1 that many tests below
  // name.
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  copy = repositoryAt(workspace);
});
afterEach(() => folder.remove());

/**
 * Looks without an origin, so nothing is known about the state before the agent began. Tests that
 * need it call computeLaneDiff themselves.
 */
const diff = () => computeLaneDiff({ workspacePath: copy.top });

it("is empty for an untouched copy", async () => {
  // Nothing has been committed on either side, so commit, base and onto are the same. The digest
  // of an empty patch is the digest of no input.
  expect(await diff()).toEqual({
    schemaVersion: "corvane-lane-diff.v1",
    workspace: copy.top,
    branch: "cv/codex/TASK-1",
    commit: copy.git("rev-parse", "HEAD"),
    into: "main",
    base: shop.git("rev-parse", "HEAD"),
    onto: shop.git("rev-parse", "HEAD"),
    stat: "",
    files: [],
    bringsNothing: true,
    conflicts: [],
    differing: [],
    movedFrom: null,
    undone: [],
    foreign: { upstream: null, branches: [] },
    patch: "",
    truncated: false,
    patchSha256: createHash("sha256").digest("hex"),
    uncommitted: false,
    uncommittedFiles: [],
    unpushed: [],
    toLeaveOut: [],
  });
});

it("shows committed, staged and untracked work, whatever settings and attributes say", async () => {
  copy.commit({ ".gitattributes": "*.txt diff=same\n", "a.txt": "2\n" });
  // The rename is staged but not committed, and the next line adds an untracked file, so all three
  // states occur at once.
  copy.git("mv", "B.txt", "c.txt");
  copy.write({ "new folder/x": "" });
  const { files, patch, uncommittedFiles } = await diff();
  // Altered and renamed files come before new ones, so .gitattributes stands third although it
  // would sort first by name.
  expect(files).toEqual([
    { path: "a.txt", status: "M" },
    { path: "c.txt", status: "R", from: "B.txt" },
    { path: ".gitattributes", status: "A" },
    { path: "new folder/x", status: "??" },
  ]);
  // The textconv setting would turn both versions into the word "same" and hide the edit. The real
  // lines prove that it wasn't applied.
  expect(patch).toContain("\n-1\n+2\n");
  expect(uncommittedFiles).toEqual(["c.txt", "new folder/x"]);
});

it("knows whether a merge would bring something, wherever the operator's branch is by now", async () => {
  // The operator's branch moves ahead on its own. That alone must not look like something the copy
  // would bring.
  shop.commit({ "own.txt": "new\n" });
  // An edit without a commit isn't part of a merge, so bringsNothing stays true until the commit
  // below.
  copy.write({ "a.txt": "2\n" });
  expect(await diff()).toMatchObject({ uncommitted: true, bringsNothing: true });
  copy.commit({ "B.txt": "edited\n" });
  copy.write({ "a.txt": "3\n" });
  expect(await diff()).toMatchObject({ uncommitted: true, bringsNothing: false });
});

it("names what tools made, so that it isn't committed along with the work", async () => {
  // The copy's own .gitignore already covers the folder "ignored", so git wouldn't add it and it
  // needn't be named.
  copy.write({
    "a.txt": "2\n",
    "new.txt": "",
    ".gitignore": "ignored\n",
    "ignored/pyvenv.cfg": "",
  });
  expect((await diff()).toLeaveOut).toEqual([]);
  // A pyvenv.cfg marks a Python virtual environment, and npm writes .package-lock.json into
  // node_modules.
  copy.write({ "env/pyvenv.cfg": "", "env/lib/a.py": "", "node_modules/.package-lock.json": "" });
  // The operator ignores it, but hasn't committed his list.
  shop.write({ ".gitignore": ".env\n", ".env": "A=1" });
  copy.write({ ".env": "A=2" });
  const { toLeaveOut } = await diff();
  // Uses the names the way a commit would, as exclusions for git add. If one were missing, its
  // files would show up in the staged list.
  copy.git("add", "--all", ...toLeaveOut.map((folder) => `:(exclude)${folder}`));
  const staged = copy.git("diff", "--cached", "--name-only").split("\n");
  expect(staged).toEqual([".gitignore", "a.txt", "new.txt"]);
});

it("leaves out what the checks wrote, also from a commit of the agent's other changes", async () => {
  copy.write({ "a.txt": "built\n", "dist/a.js": "", "new.txt": "", "B.txt": "edited\n" });
  // A name with a slash at its end stands for a whole folder, so dist/a.js is covered by "dist/".
  const byChecks = { names: ["a.txt", "dist/"], until: 0, deleted: [] };
  const origin = { commit: null, checkout: null, byChecks };
  const { files, patch, toLeaveOut } = await computeLaneDiff({ workspacePath: copy.top }, origin);
  // a.txt is a tracked file with a real edit, and is still left out because the checks wrote it.
  expect(files.map((file) => file.path)).toEqual(["B.txt", "new.txt"]);
  expect(patch).not.toContain("built");
  expect(toLeaveOut).toEqual(["a.txt", "dist/"]);
});

it("shows an edit of the same length that came right after the index was written", async () => {
  copy.write({ "a.txt": "1\n" });
  copy.git("add", "a.txt");
  // Both contents are two bytes long, so the size gives the edit away to nobody. Git has to
  // compare the content, which it does if the file isn't older than the index.
  copy.write({ "a.txt": "2\n" });
  // After a second, a copy of the index would look newer than the change.
  await pause(1100);
  expect((await diff()).files).toEqual([{ path: "a.txt", status: "M" }]);
});

it("shows the beginning of every file beside one of any size, and digests all of it", async () => {
  // These names sort after the large files, so they would be lost if the patch were simply cut at
  // its limit.
  const small = Object.fromEntries([1, 2, 3].map((n) => [`z${n}.txt`, `${n}\n`]));
  copy.commit({
    "big.txt": "line\n".repeat(50_000),
    "huge.txt": "longer line\n".repeat(1_000_000),
    "one line.js": "x".repeat(1_000_000),
    ...small,
  });
  // Git's own complete diff is the reference for the digest. It has more than 12 million
  // characters, far above Node's default output limit, hence maxBuffer.
  const whole = execFileSync(
    "git",
    ["-C", copy.top, "diff", "--no-ext-diff", "--no-color", "main"],
    {
      maxBuffer: 1e9,
    },
  );
  const { files, patch, truncated, patchSha256 } = await diff();
  expect(files).toHaveLength(6);
  expect(patch).toContain("\n+line\n… ");
  expect(patch).toMatch(/\n… \d{3},\d{3} more lines of huge\.txt\n/);
  // The one line is too long to show at all, so just the hunk header remains. The 2 lines left out
  // are that line and git's note that the file has no newline at its end.
  expect(patch).toContain("\n@@ -0,0 +1 @@\n… 2 more lines of one line.js\n");
  for (const name of Object.keys(small)) expect(patch).toContain(`+++ b/${name}`);
  // The notes about omitted lines may come on top of the cap, so a small margin is allowed.
  expect(patch.length).toBeLessThan(LANE_DIFF_PATCH_CAP + 1000);
  expect(truncated).toBe(true);
  expect(patchSha256).toBe(createHash("sha256").update(whole).digest("hex"));
});

it("shows what it altered before any number of new files", async () => {
  // About a million characters of new files, whose names sort before B.txt. The edit therefore
  // comes first only if altered files are put ahead of new ones.
  const made = Array.from({ length: 2000 }, (_, n) => [`A/${n}.js`, "line\n".repeat(100)]);
  copy.commit({ ...Object.fromEntries(made), "B.txt": "edited\n" });
  const { files, patch } = await diff();
  expect(files.slice(0, 2)).toMatchObject([{ path: "B.txt" }, { path: "A/0.js" }]);
  expect(patch).toMatch(/^diff --git a\/B\.txt /);
  expect(patch).toContain("\n+edited\n");
});

it("distinguishes changes of a merge from uncommitted ones", async () => {
  copy.commit({ "a.txt": "2\n" });
  // The work tree is back at the operator's content, so one comparison with main would show
  // nothing. The commit and the uncommitted edit must appear as two separate diffs.
  copy.write({ "a.txt": "1\n" });
  const { files, patch } = await diff();
  expect(files).toEqual([{ path: "a.txt", status: "M" }]);
  expect(patch).toContain("diff --git a/a.txt b/a.txt\n");
  expect(patch).toContain("diff --git committed/a.txt uncommitted/a.txt\n");
});

it("shows the agent's own work, and names the files in which both sides changed the same lines", async () => {
  const base = shop.git("rev-parse", "HEAD");
  copy.commit({ "a.txt": "theirs\n" });
  shop.commit({ "a.txt": "mine\n" });
  const onto = shop.git("rev-parse", "HEAD");
  // The patch starts from the common commit, so it replaces "1" and not the operator's "mine".
  expect(await diff()).toMatchObject({
    ...{ conflicts: ["a.txt"], base, onto },
    patch: expect.stringContaining("\n-1\n+theirs\n"),
  });
  // The union driver keeps the lines of both sides, which settles the conflict. Marking the file
  // as binary below rules out a merge by lines and brings the conflict back.
  shop.commit({ ".gitattributes": "a.txt merge=union\n" });
  expect((await diff()).conflicts).toEqual([]);
  shop.commit({ ".gitattributes": "a.txt binary\n" });
  expect(await diff()).toMatchObject({
    conflicts: ["a.txt"],
    files: [{ path: "a.txt", status: "M" }],
  });
});

it("shows work to which an agent moved the operator's branch, also with a conflict", async () => {
  const origin = { commit: shop.git("rev-parse", "HEAD"), checkout: null };
  copy.commit({ "B.txt": "theirs\n" });
  // Moves main without touching the shop's index or files, which still have the old B.txt.
  shop.git("update-ref", "refs/heads/main", copy.git("rev-parse", "HEAD"));
  shop.write({ "a.txt": "mine\n" });
  // With --only, git commits a.txt on top of the new HEAD. A plain commit would take the outdated
  // index and undo B.txt.
  shop.git("commit", "--quiet", "--message=Mine", "--only", "a.txt");
  copy.commit({ "a.txt": "theirs\n" });
  const { conflicts, files } = await computeLaneDiff({ workspacePath: copy.top }, origin);
  expect(conflicts).toEqual(["a.txt"]);
  // Main already contains B.txt, yet it is listed, because the origin still knows the commit from
  // before the branch was moved.
  expect(files.map((file) => file.path)).toEqual(["a.txt", "B.txt"]);
});

it("shows only what a merge would bring once the branch has the earlier work, also with a conflict", async () => {
  copy.commit({ "B.txt": "theirs\n", "c.txt": "new\n" });
  // A squash takes over the content but records no second parent, so git's history doesn't show
  // that this work has arrived.
  shop.git("merge", "--quiet", "--squash", "cv/codex/TASK-1");
  shop.commit({ "a.txt": "mine\n" });
  const onto = shop.git("rev-parse", "HEAD");
  copy.commit({ "a.txt": "theirs\n" });
  const { files, ...shown } = await diff();
  // The base is the operator's newest commit and not the old common one, which keeps B.txt and
  // c.txt out of the list.
  expect(shown).toMatchObject({ conflicts: ["a.txt"], base: onto });
  expect(files.map((file) => file.path)).toEqual(["a.txt"]);
});

it("names what a merge would leave out, because the operator has undone it once", async () => {
  const origin = { commit: shop.git("rev-parse", "HEAD"), checkout: null };
  const look = () => computeLaneDiff({ workspacePath: copy.top }, origin);
  copy.commit({ "feature.txt": "new\n", "a.txt": "2\n" });
  // A real merge commit is forced, since the revert below needs one with two parents.
  shop.git("merge", "--quiet", "--no-ff", "--no-edit", "cv/codex/TASK-1");
  expect((await look()).undone).toEqual([]);
  // The revert removes the content, but the agent's commit stays in the history of main. A later
  // merge takes it as already merged and doesn't bring feature.txt back.
  shop.git("revert", "--mainline=1", "--no-edit", "HEAD");
  shop.commit({ "B.txt": "mine\n" });
  copy.commit({ "fix.txt": "small\n", "a.txt": "3\n" });
  const { files, undone, conflicts } = await look();
  expect(undone).toEqual(["feature.txt"]);
  expect(files.map((file) => file.path)).toEqual(["a.txt", "fix.txt"]);
  // The revert set a.txt back to "1" while the agent went from "2" to "3", so both sides changed
  // the same line.
  expect(conflicts).toEqual(["a.txt"]);
});

it("names the work of others that a merge would bring in", async () => {
  shop.git("branch", "release");
  shop.git("update-ref", "refs/remotes/origin/main", "HEAD");
  // Makes origin/main the upstream of main by settings alone, so no server is needed.
  shop.git("config", "branch.main.remote", "origin");
  shop.git("config", "branch.main.merge", "refs/heads/main");
  shop.git("config", "remote.origin.fetch", "+refs/heads/*:refs/remotes/origin/*");
  expect((await diff()).foreign).toEqual({ upstream: null, branches: [] });
  for (const branch of ["refs/heads/release", "refs/remotes/origin/main"]) {
    // For both branches: commit on a detached HEAD, point the branch at that commit, then return
    // to the agent's branch and merge it. The base name gives each branch a file of its own.
    copy.git("checkout", "--quiet", "--detach", branch);
    copy.commit({ [path.basename(branch)]: "theirs\n" });
    copy.git("update-ref", branch, "HEAD");
    copy.git("checkout", "--quiet", "cv/codex/TASK-1");
    copy.git("merge", "--quiet", "--no-edit", branch);
  }
  // The agent's own branches and those of other agents aren't named.
  copy.git("branch", "cv/codex/TASK-2");
  copy.git("checkout", "--quiet", "--detach", "refs/remotes/origin/main");
  copy.commit({ later: "not taken in\n" });
  copy.git("update-ref", "refs/remotes/origin/main", "HEAD");
  copy.git("checkout", "--quiet", "cv/codex/TASK-1");
  // The count is 1 although origin/main is now two commits ahead, because the agent merged just
  // the first of them.
  expect((await diff()).foreign).toEqual({
    upstream: { name: "origin/main", count: 1 },
    branches: ["release"],
  });
  // Deleted on the server, perhaps after its merge.
  shop.git("update-ref", "-d", "refs/remotes/origin/main");
  expect((await diff()).foreign).toEqual({ upstream: null, branches: ["release"] });
});

it("merges with the operator's own merge driver, and with none that came after the start", async () => {
  copy.commit({ "a.txt": "theirs\n" });
  shop.commit({ "a.txt": "mine\n", ".gitattributes": "a.txt merge=mine\n" });
  const commit = shop.git("rev-parse", "HEAD~1");
  // Reads checkout at each call, so assigning a new note below changes what the next call sees.
  const conflicts = async () => {
    const origin = { commit, checkout };
    return (await computeLaneDiff({ workspacePath: copy.top }, origin)).conflicts;
  };
  let checkout = noteOfCheckout(await readCheckout(copy.top));
  // This driver does nothing and reports success, so git would take the merge as clean. The older
  // note doesn't have it, and the conflict must remain until a new note is read.
  shop.git("config", "merge.mine.driver", "true");
  expect(await conflicts()).toEqual(["a.txt"]);
  checkout = noteOfCheckout(await readCheckout(copy.top));
  expect(await conflicts()).toEqual([]);
});

it.each([
  [undefined, "workspacePath must be an absolute path: "],
  [{ workspacePath: "shop" }, "workspacePath must be an absolute path: shop"],
  [{ workspacePath: "/none" }, "workspace does not exist: /none"],
])("refuses %j", async (request, message) => {
  await expect(computeLaneDiff(request)).rejects.toThrow(message);
});

it("refuses git's own folder", async () => {
  // This path is absolute and exists, so it isn't refused for the reasons in the table above.
  const workspacePath = path.join(shop.top, ".git");
  await expect(computeLaneDiff({ workspacePath })).rejects.toThrow("not a git worktree");
});

it("never makes a commit of the agent fail", async () => {
  mkdirSync(path.join(copy.top, "many"));
  for (let n = 0; n < 500; n += 1) writeFileSync(path.join(copy.top, "many", `${n}`), `${n}`);
  copy.commit({});
  // Touching 500 files makes git refresh its index again and again, which is when a second git
  // process could hold the lock. The first commit that fails ends the script with an error.
  const script = `for n in $(seq 40); do touch many/*; echo n$n > a.txt; git add a.txt && git commit -qm "$n" || exit 1; done`;
  let running = true;
  // The flag is cleared on failure as well, or the loop below would never end.
  const commits = promisify(execFile)("sh", ["-c", script], { cwd: copy.top }).finally(() => {
    running = false;
  });
  while (running) await diff();
  await expect(commits).resolves.toMatchObject({ stderr: "" });
});

it.skipIf(process.platform === "win32")("ends when git waits on a pipe for ever", async () => {
  // Opening a pipe that nobody writes to blocks, so git hangs as soon as it reads this ignore
  // file.
  execFileSync("mkfifo", [path.join(copy.top, ".gitignore")]);
  vi.useFakeTimers({ toFake: ["setTimeout", "performance"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const refused = expect(runGit(copy.top, ["status"])).rejects.toThrow("no answer in time");
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  await refused;
});
