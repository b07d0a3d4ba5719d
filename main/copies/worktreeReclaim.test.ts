/*
 * Tests which copies of a repository may be removed, with real repositories, worktrees and
 * processes. Most tests make a copy now and pass a later time to the plan, so that rules about
 * idle time apply without waiting. A plan gives each worktree either the rule that spares it or
 * the class reclaimable, and reclaimWorktrees then acts on a plan that it is given or on the
 * repository's present state. The main worktree is the first entry, so a single copy is found at
 * index 1.
 */
import { spawn } from "node:child_process";
import {
  appendFileSync,
  existsSync,
  readFileSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished } from "vitest";
import { setGitSettings } from "../repository/testing/gitSettings.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { planWorktreeReclaim, reclaimWorktrees } from "./worktreeReclaim.js";

const HOUR = 3_600_000;
let folder: TestFolder;
let shop: TestRepository;
beforeEach(() => {
  // With showUntrackedFiles off, a plain git status names no new files. The tests that expect them
  // show that the plan doesn't depend on this setting.
  folder = makeTestFolder("[user]\nname = Ana\nemail = a@b.c\n[status]\nshowUntrackedFiles = no\n");
  shop = makeTestRepository(path.join(folder.path, "shop"));
});
afterEach(() => folder.remove());

/**
 * For a task that already has a copy, this starts the task in it again. If the copy is gone, it is
 * made anew from the task's branch.
 */
const makeCopy = async (task: string) =>
  repositoryAt((await prepareWorkspace(shop.top, "codex", task)).workspace);
const adminFolder = (task: string) => path.join(shop.top, ".git/worktrees", `codex-${task}`);
const inHours = (hours: number) => ({ now: Date.now() + hours * HOUR });

/**
 * Merges the change into the stored marker. JSON.stringify leaves out members that are undefined,
 * so passing undefined removes one.
 */
function changeMarker(task: string, change: Record<string, unknown>): void {
  const file = path.join(adminFolder(task), "cv-worktree.json");
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), ...change }));
}

it("spares every copy that may not be ours or may hold work", async () => {
  const tasks = ["LOCKED", "MOVED", "FOREIGN", "OLD", "DIRTY", "DETACHED"];
  const copies = new Map<string, TestRepository>();
  for (const task of tasks) copies.set(task, await makeCopy(task));
  shop.git("worktree", "lock", "--reason", "mine", copies.get("LOCKED")?.top ?? "");
  // The copy is still on the branch of its task, so marker and worktree contradict each other.
  changeMarker("MOVED", { branch: "other" });
  // isMarker accepts only 1 here, so the copy counts as one without a marker, like the worktree
  // made by hand.
  changeMarker("FOREIGN", { v: 2 });
  const earlier = new Date(Date.now() - 16 * 60_000);
  // The marker's creation time now lies 16 minutes after that of git's own file for this worktree,
  // too far apart for the two to belong together.
  utimesSync(path.join(adminFolder("OLD"), "gitdir"), earlier, earlier);
  copies.get("DIRTY")?.write({ "new/a": "", "new/b": "" });
  copies.get("DETACHED")?.git("checkout", "--quiet", "--detach");
  // This path begins with the same characters as the folder of the copies but isn't inside it, so
  // comparing mere prefixes would get it wrong.
  shop.git("worktree", "add", "--quiet", "-b", "cv/x/Y", `${shop.top}-worktrees-scratch`);
  shop.git("worktree", "add", "--quiet", "-b", "hand", `${shop.top}-worktrees/hand`);

  // After 48 hours an idle copy can be removed, as later tests show, so none of these is spared
  // just for being recent.
  const { entries } = await planWorktreeReclaim(shop.top, inHours(48));
  const rules = entries.map((entry) => [path.basename(entry.path), entry.sparedBy]);
  expect(Object.fromEntries(rules)).toEqual({
    shop: "main-worktree",
    "shop-worktrees-scratch": "outside-corvane-root",
    hand: "not-corvane-owned",
    "codex-LOCKED": "locked",
    "codex-MOVED": "marker-mismatch",
    "codex-FOREIGN": "not-corvane-owned",
    "codex-OLD": "ownership-window",
    "codex-DIRTY": "uncommitted-work",
    "codex-DETACHED": "detached-head",
  });
  const summaryOf = (rule: string) => entries.find(({ sparedBy }) => sparedBy === rule)?.summary;
  expect(summaryOf("locked")).toMatch(/is locked \(mine\) — git worktree lock means do not touch$/);
  expect(summaryOf("uncommitted-work")).toMatch(
    /holds 2 uncommitted file\(s\) .* First: new\/a, new\/b$/,
  );
});

it("removes an idle copy, whose branch brings its commits back", async () => {
  const copy = await makeCopy("TASK-1");
  copy.commit({ work: "done" });
  const [, entry] = (await planWorktreeReclaim(shop.top, inHours(30))).entries;
  expect(entry).toMatchObject({ class: "reclaimable", idleHours: 30, dirtyFileCount: 0 });
  expect(entry?.summary).toContain(
    `re-create with: git worktree add "${copy.top}" cv/codex/TASK-1`,
  );

  const { removed, spared } = await reclaimWorktrees(shop.top, inHours(30));
  expect(removed).toMatchObject([{ path: copy.top, branch: "cv/codex/TASK-1", removed: true }]);
  // The one that is spared is the main worktree.
  expect(spared).toHaveLength(1);
  expect(existsSync(copy.top)).toBe(false);
  // Removing the copy keeps its branch, so starting the task again brings the committed file back.
  await makeCopy("TASK-1");
  expect(readFileSync(path.join(copy.top, "work"), "utf8")).toBe("done");
});

it("spares what git ignores only since the task began, also once its commits are merged", async () => {
  const copy = await makeCopy("TASK-1");
  // The task's own commit makes git ignore the two files written next, so they would go unnoticed
  // if ignored files were simply skipped.
  copy.commit({ ".gitignore": "notes/\n*.pem\n" });
  copy.write({ "notes/why": "", "fixture.pem": "" });
  const found = async () => (await planWorktreeReclaim(shop.top, inHours(48))).entries[1];
  const spared = { sparedBy: "uncommitted-work", dirtySample: ["fixture.pem", "notes/"] };
  expect(await found()).toMatchObject(spared);
  // Now the operator's branch ignores them too, but the commit at which the task began still
  // doesn't.
  shop.git("merge", "--quiet", "cv/codex/TASK-1");
  expect(await found()).toMatchObject(spared);
  // The merge was a fast-forward, so going back one commit undoes it.
  shop.git("reset", "--quiet", "--hard", "HEAD~1");
  // Older markers lack this member.
  changeMarker("TASK-1", { startCommit: undefined });
  expect(await found()).toMatchObject(spared);
});

it("removes a copy once the operator has the files that are ignored only since its task", async () => {
  const copy = await makeCopy("TASK-1");
  copy.commit({ ".gitignore": "dist/\ntarget/\n" });
  copy.write({ "dist/app.js": "built", "dist/maps/app.map": "{}" });
  // Only the repository's own list names it.
  appendFileSync(path.join(shop.top, ".git/info/exclude"), ".env\n");
  shop.write({ ".env": "A=1" });
  copy.write({ ".env": "A=2" });
  // A CACHEDIR.TAG marks its folder as a cache whose content can be made again. So target/ is
  // missing from the samples below, although the operator has no such folder.
  const tag = "Signature: 8a477f597d28d172789f06886806bc55\n# A cache\n";
  copy.write({ "target/CACHEDIR.TAG": tag, "target/debug/shop": "" });
  // So does the operator's own list for all repositories.
  const list = path.join(folder.path, "ignore");
  writeFileSync(list, "*.swp\n.env.local\n");
  setGitSettings(path.join(folder.path, "gitconfig"), `[core]\nexcludesFile = ${list}\n`);
  // The operator's list covers both files, but only .env.local is expected in the sample.
  copy.write({ ".a.swp": "", ".env.local": "A=2" });
  const found = async () => (await planWorktreeReclaim(shop.top, inHours(48))).entries[1];
  // Through this link the operator seems to have the same files, but they would vanish with the
  // copy, so dist/ must still be named.
  symlinkSync(path.join(copy.top, "dist"), path.join(shop.top, "dist"));
  expect(await found()).toMatchObject({ dirtySample: ["dist/", ".env.local", ".env"] });
  copy.write({ ".env": "A=1" });
  shop.write({ ".env.local": "A=2" });
  unlinkSync(path.join(shop.top, "dist"));
  // BUILT is as long as built, so only a comparison of the contents finds the difference.
  shop.write({ "dist/app.js": "BUILT", "dist/maps/app.map": "{}" });
  expect(await found()).toMatchObject({ dirtySample: ["dist/"] });
  shop.write({ "dist/app.js": "built" });
  expect(await found()).toMatchObject({ class: "reclaimable" });
  expect((await reclaimWorktrees(shop.top, inHours(48))).removed).toMatchObject([
    { removed: true },
  ]);
});

it("leaves a copy alone for a day after its last commit", async () => {
  await makeCopy("TASK-1");
  const rule = async () => (await planWorktreeReclaim(shop.top, inHours(2))).entries[1];
  // The marker names the process that runs this test, which is alive.
  expect(await rule()).toMatchObject({ sparedBy: "owned-by-live-instance", idleHours: 2 });
  // Linux gives out no process number above 2 ** 22 = 4,194,304, so this owner can't be running.
  // What still spares the copy is its age of two hours.
  changeMarker("TASK-1", { ownerPid: 2 ** 22 + 1 });
  expect(await rule()).toMatchObject({ sparedBy: "within-grace" });
});

const fetchFiles = ["-c", "protocol.file.allow=always", "submodule", "--quiet"];

it.each<[rule: string, what: string, work: (copy: TestRepository) => unknown]>([
  [
    "uncommitted-work",
    "an edit that git was told to overlook",
    (copy) => {
      // Git then treats the file as unchanged, so its status alone wouldn't show the edit.
      copy.git("update-index", "--skip-worktree", "README.md");
      copy.write({ "README.md": "work" });
    },
  ],
  [
    "holds-repository",
    "a submodule that was fetched",
    (copy) => copy.git(...fetchFiles, "update", "--init"),
  ],
  [
    "holds-repository",
    "a repository in a folder that git ignores",
    (copy) => makeTestRepository(path.join(copy.top, "vendor/tool")),
  ],
  [
    "in-use",
    "a process at work",
    (copy) => {
      // The process only has its working directory below the copy's top folder, which must be
      // enough to count as use. It has to outlive the plan, and is ended when the test finishes.
      const busy = spawn("sleep", ["600"], { cwd: path.join(copy.top, "src") });
      onTestFinished(() => void busy.kill());
    },
  ],
])("spares by the rule %s: %s", async (rule, _, work) => {
  const library = makeTestRepository(path.join(folder.path, "library"));
  shop.git(...fetchFiles, "add", library.top, "lib");
  // Copies are made from this commit, which gives them the src folder for the process and the rule
  // that hides vendor/.
  shop.commit({ ".gitignore": "vendor/\n", "src/a": "" });
  await work(await makeCopy("TASK-1"));
  const { entries } = await planWorktreeReclaim(shop.top, inHours(48));
  expect(entries[1]?.sparedBy).toBe(rule);
});

it("counts a copy as new again when its task is started again", async () => {
  const copy = await makeCopy("TASK-1");
  const twoDaysAgo = Date.now() - 48 * HOUR;
  changeMarker("TASK-1", { createdAtMs: twoDaysAgo });
  const gitFile = path.join(adminFolder("TASK-1"), "gitdir");
  // Git's file has to go back together with the marker, or the rule ownership-window would apply.
  // utimesSync takes seconds, hence the division.
  utimesSync(gitFile, twoDaysAgo / 1000, twoDaysAgo / 1000);
  copy.git("commit", "--quiet", "--amend", "--no-edit", `--date=@${Math.round(twoDaysAgo / 1000)}`);
  await makeCopy("TASK-1");
  const [, entry] = (await planWorktreeReclaim(shop.top, inHours(2))).entries;
  expect(entry).toMatchObject({ sparedBy: "owned-by-live-instance", idleHours: 2 });
});

it("saves work that appears between the plan and the act", async () => {
  const copy = await makeCopy("TASK-1");
  const plan = await planWorktreeReclaim(shop.top, inHours(48));
  copy.write({ late: "work" });
  // The plan was made before the file was there. Removing the copy without another look would
  // delete the file.
  const { removed } = await reclaimWorktrees(shop.top, { plan });
  expect(removed).toMatchObject([
    {
      removed: false,
      refusedReason: "1 uncommitted file(s) appeared between the plan and the act — refusing",
    },
  ]);
  expect(existsSync(path.join(copy.top, "late"))).toBe(true);
});

it("leaves a copy whose task was started again between the plan and the act", async () => {
  const copy = await makeCopy("TASK-1");
  const plan = await planWorktreeReclaim(shop.top, inHours(48));
  // This leaves no uncommitted file behind, so the act must notice the new start itself.
  await makeCopy("TASK-1");
  const { removed } = await reclaimWorktrees(shop.top, { plan });
  expect(removed).toMatchObject([
    { refusedReason: expect.stringMatching(/^its task was started again/) },
  ]);
  expect(existsSync(copy.top)).toBe(true);
});

it("clears the entry of a copy that was deleted by hand", async () => {
  const copy = await makeCopy("TASK-1");
  // Git keeps its entry for the worktree when only the folder is deleted.
  rmSync(copy.top, { recursive: true });
  // No later time is passed here, since a copy that is already gone needn't have been idle.
  expect((await reclaimWorktrees(shop.top)).removed).toMatchObject([{ removed: true }]);
  expect(shop.git("worktree", "list").split("\n")).toHaveLength(1);
});

it("does nothing where there is no repository", async () => {
  // The failure is told in the result and not thrown, so a caller has to look at ok: empty lists
  // alone don't show it.
  expect(await reclaimWorktrees(folder.path)).toEqual({
    repo: folder.path,
    root: "",
    ok: false,
    error: `not a readable git repository: ${folder.path}`,
    removed: [],
    spared: [],
  });
});
