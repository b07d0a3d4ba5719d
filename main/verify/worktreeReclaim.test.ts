/*
 * Runs the planning and removal of idle copies against real git repositories, and checks which
 * rule spares a copy and what a removal leaves behind. Each test starts with a fresh folder and a
 * `shop` repository, gets its copies from prepareWorkspace, and ages them by passing a later `now`
 * instead of waiting. A plan is looked at alone, handed to reclaimWorktrees, or left out of that
 * call.
 */
import { existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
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
  // With this status setting a plain `git status` leaves out untracked files. The DIRTY copy below
  // has no other changes, and must be spared all the same.
  folder = makeTestFolder("[user]\nname = Ana\nemail = a@b.c\n[status]\nshowUntrackedFiles = no\n");
  shop = makeTestRepository(path.join(folder.path, "shop"));
});
afterEach(() => folder.remove());

const makeCopy = async (task: string) =>
  repositoryAt((await prepareWorkspace(shop.top, "codex", task)).workspace);
/**
 * Git keeps the records of a linked work tree here, under the name of its folder, and the
 * ownership marker lies among them.
 */
const adminFolder = (task: string) => path.join(shop.top, ".git/worktrees", `codex-${task}`);
const inHours = (hours: number) => ({ now: Date.now() + hours * HOUR });

/**
 * Overwrites single fields and keeps the others, so the changed field alone accounts for a
 * different rule.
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
  // Still a well-formed marker, but its branch is no longer the one checked out in the copy.
  changeMarker("MOVED", { branch: "other" });
  // The marker reader accepts only version 1 and gives null for this one, so the copy ends under
  // the same rule as `hand`, which has no marker at all.
  changeMarker("FOREIGN", { v: 2 });
  // The `gitdir` file now looks 16 minutes older than the creation time in the marker.
  const earlier = new Date(Date.now() - 16 * 60_000);
  utimesSync(path.join(adminFolder("OLD"), "gitdir"), earlier, earlier);
  // Git reports a wholly untracked folder as one entry, `new/`, which is why the summary below
  // counts one file and not two.
  copies.get("DIRTY")?.write({ "new/a": "", "new/b": "" });
  copies.get("DETACHED")?.git("checkout", "--quiet", "--detach");
  // This path begins with the text of the `shop-worktrees` folder but lies beside it, so comparing
  // bare prefixes would wrongly take it for one inside.
  shop.git("worktree", "add", "--quiet", "-b", "cv/x/Y", `${shop.top}-worktrees-scratch`);
  shop.git("worktree", "add", "--quiet", "-b", "hand", `${shop.top}-worktrees/hand`);

  // Two days on, no copy is spared merely for being recent, which would hide the rules meant here.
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
  expect(summaryOf("uncommitted-work")).toMatch(/holds 1 uncommitted file\(s\) .* First: new\/$/);
});

it("removes an idle copy, whose branch brings its commits back", async () => {
  const copy = await makeCopy("TASK-1");
  copy.commit({ work: "done" });
  // The first entry is the main work tree, so the copy comes second.
  const [, entry] = (await planWorktreeReclaim(shop.top, inHours(30))).entries;
  expect(entry).toMatchObject({ class: "reclaimable", idleHours: 30, dirtyFileCount: 0 });
  expect(entry?.summary).toContain(
    `re-create with: git worktree add "${copy.top}" cv/codex/TASK-1`,
  );

  const { removed, spared } = await reclaimWorktrees(shop.top, inHours(30));
  expect(removed).toMatchObject([{ path: copy.top, branch: "cv/codex/TASK-1", removed: true }]);
  expect(spared).toHaveLength(1);
  expect(existsSync(copy.top)).toBe(false);
  // The removal took the folder but not the branch, so preparing the same task again brings back
  // the committed file at the same path.
  await makeCopy("TASK-1");
  expect(readFileSync(path.join(copy.top, "work"), "utf8")).toBe("done");
});

it("leaves a copy alone for a day after its last commit", async () => {
  await makeCopy("TASK-1");
  const rule = async () => (await planWorktreeReclaim(shop.top, inHours(2))).entries[1];
  expect(await rule()).toMatchObject({ sparedBy: "owned-by-live-instance", idleHours: 2 });
  // 4,194,305 lies above the highest process id Linux gives out, so the owner counts as gone. It
  // is still a positive integer, as a valid marker needs, and the next rule shows.
  changeMarker("TASK-1", { ownerPid: 2 ** 22 + 1 });
  expect(await rule()).toMatchObject({ sparedBy: "within-grace" });
});

it("saves work that appears between the plan and the act", async () => {
  const copy = await makeCopy("TASK-1");
  const plan = await planWorktreeReclaim(shop.top, inHours(48));
  copy.write({ late: "work" });
  // The plan still calls the copy reclaimable; only a second look at the moment of removal can
  // find the new file.
  const { removed } = await reclaimWorktrees(shop.top, { plan });
  expect(removed).toMatchObject([
    {
      removed: false,
      refusedReason: "1 uncommitted file(s) appeared between the plan and the act — refusing",
    },
  ]);
  expect(existsSync(path.join(copy.top, "late"))).toBe(true);
});

it("clears the entry of a copy that was deleted by hand", async () => {
  const copy = await makeCopy("TASK-1");
  // Deleting the folder leaves git's records of the work tree in `shop`, and these are what must
  // go. No later `now` is needed for that.
  rmSync(copy.top, { recursive: true });
  expect((await reclaimWorktrees(shop.top)).removed).toMatchObject([{ removed: true }]);
  expect(shop.git("worktree", "list").split("\n")).toHaveLength(1);
});

it("does nothing where there is no repository", async () => {
  // `shop` lies inside this folder, but the folder itself is no repository. The failure comes back
  // as a value and isn't thrown.
  expect(await reclaimWorktrees(folder.path)).toEqual({
    repo: folder.path,
    root: "",
    ok: false,
    error: `not a readable git repository: ${folder.path}`,
    removed: [],
    spared: [],
  });
});
