/*
 * Covers how the repository for a round of requested changes is found from the copy on a task's
 * record, and how that answer is compared again just before sending. The path rule is tested on
 * text alone; the other tests make real git repositories, prepare a copy with prepareWorkspace and
 * record a dispatch that pins it. Lines are added to the record and not edited, so a later
 * dispatch for the same task and agent changes which copy counts.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { makeBoard } from "../../record/testing/boards.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../../repository/testing/testRepository.js";
import { dispatchOf, pinOf } from "../lanes/testing/chain.js";
import {
  canonicalPinnedWorkspace,
  resolveRevisionRepo,
  revalidateRevisionRepo,
} from "./revisionRepo.js";

const TASK = "TASK-0042";

// The platform is an argument, so the Windows rows run on every system. Letter case in the folder
// name matters on linux but not on win32. The row with `x/../` would resolve to the accepted first
// path, yet it is refused because the segments are checked before anything is resolved.
test.each<[string, NodeJS.Platform, boolean]>([
  ["/work/shop-worktrees/codex-TASK-0042", "linux", true],
  ["/work/shop-worktrees/CODEX-task-0042", "linux", false],
  ["c:\\work\\shop-worktrees\\CODEX-task-0042", "win32", true],
  ["\\work\\shop-worktrees\\codex-TASK-0042", "win32", false],
  ["\\\\server\\share\\shop-worktrees\\codex-TASK-0042", "win32", false],
  ["//server/share/shop-worktrees/codex-TASK-0042", "linux", false],
  ["\\??\\C:\\work\\shop-worktrees\\codex-TASK-0042", "win32", false],
  ["/work/shop-worktrees/x/../codex-TASK-0042", "linux", false],
  ["/work/shop-worktrees/claude-TASK-0042", "linux", false],
  ["/work/shop/codex-TASK-0042", "linux", false],
  ["shop-worktrees/codex-TASK-0042", "linux", false],
])("%s on %s is a place for copies: %s", (workspace, platform, expected) => {
  // An accepted path keeps its own spelling: the `c:\` row comes back with its small drive letter
  // and `CODEX-task-0042`.
  const judged = canonicalPinnedWorkspace(workspace, "codex", TASK, platform);
  expect(judged).toBe(expected ? workspace : null);
});

const inShop = (folder: string) => path.join(folder, "shop");

/**
 * makeShop gets an empty folder and must return the repository from which the copy is made. The
 * clean-up is tied to the running test, so this can't be called outside one.
 */
async function startedTask(makeShop = (folder: string) => makeTestRepository(inShop(folder)).top) {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const board = await makeBoard();
  const repo = makeShop(folder.path);
  const { workspace } = await prepareWorkspace(repo, "codex", TASK);
  // The path is just written to the record, so a test can pass one where no copy was ever made.
  const record = (sandboxWorkspace: string, id: string) =>
    appendBoardEventLine(board, dispatchOf(TASK, "codex", { id, pin: pinOf(sandboxWorkspace) }));
  await record(workspace, "dispatch-1");
  return { board, repo, workspace, record };
}

const messageOf = (why: string) => ({
  kind: "refused",
  message: `The change request for ${TASK} was not sent to the agent: ${why} Nothing was dispatched.`,
});

test("a round goes to the repository that its recorded copy belongs to", async () => {
  const { board, repo, workspace, record } = await startedTask();
  const resolved = await resolveRevisionRepo(board, TASK, "codex");
  expect(resolved).toMatchObject({ kind: "repo", repo, workspace });
  expect(await revalidateRevisionRepo(board, TASK, "codex", resolved)).toEqual(resolved);
  // The dispatch on record is for codex, so the claude lane of the same task has no copy.
  const none = await resolveRevisionRepo(board, TASK, "claude");
  expect(none).toEqual({ kind: "none" });
  expect(await revalidateRevisionRepo(board, TASK, "claude", none)).toBe(none);

  // There is no folder at this path. The changed path is noticed before the disk is looked at, so
  // the refusal speaks of a change and not of a missing copy.
  await record(`${workspace}-2`, "dispatch-2");
  for (const outdated of [resolved, none]) {
    // An earlier `none` is outdated for codex too, because a copy is on record for that lane.
    expect(await revalidateRevisionRepo(board, TASK, "codex", outdated)).toEqual(
      messageOf(
        "this task's recorded isolated copy changed while the change request waited to be sent.",
      ),
    );
  }
});

// In these layouts `.git` inside shop is a file that points elsewhere, so the repository isn't
// simply the parent of its git folder. The expected answer is still the shop folder that the copy
// was prepared from.
test.each<[string, (folder: string) => string]>([
  [
    "a linked worktree",
    (folder) => {
      const main = makeTestRepository(path.join(folder, "main"));
      main.git("worktree", "add", "--quiet", inShop(folder));
      return inShop(folder);
    },
  ],
  [
    "a worktree of a bare repository",
    (folder) => {
      const bare = path.join(folder, "shop.git");
      makeTestRepository(path.join(folder, "first")).git("clone", "--quiet", "--bare", ".", bare);
      repositoryAt(bare).git("worktree", "add", "--quiet", inShop(folder));
      return inShop(folder);
    },
  ],
  [
    "a submodule",
    (folder) => {
      const library = makeTestRepository(path.join(folder, "library")).top;
      const all = makeTestRepository(path.join(folder, "all"));
      // Git by default refuses to clone a submodule from a local path; the setting allows it for
      // this one command.
      all.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library, "shop");
      return inShop(all.top);
    },
  ],
  [
    "a repository with its git folder elsewhere",
    (folder) => {
      const shop = makeTestRepository(inShop(folder));
      // A second init on an existing repository moves its git folder to the given place and leaves
      // a `.git` file pointing there.
      shop.git("init", "--quiet", "--separate-git-dir", path.join(folder, "shop-history"));
      return shop.top;
    },
  ],
])("a round goes to %s", async (_, makeShop) => {
  const { board, repo, workspace } = await startedTask(makeShop);
  const resolved = await resolveRevisionRepo(board, TASK, "codex");
  expect(resolved).toEqual({ kind: "repo", repo, workspace });
});

test("a copy that is gone, or belongs to another repository, is refused", async () => {
  const { board, repo, workspace, record } = await startedTask();
  const resolved = await resolveRevisionRepo(board, TASK, "codex");
  // The record still names the copy, so the refusal must come from looking at the disk. The answer
  // resolved earlier doesn't help: the second check looks again.
  await rm(workspace, { recursive: true });
  const gone = messageOf(
    `the isolated copy this task was started in (${workspace}) is gone. Start the task again to make a new copy.`,
  );
  expect(await resolveRevisionRepo(board, TASK, "codex")).toEqual(gone);
  expect(await revalidateRevisionRepo(board, TASK, "codex", resolved)).toEqual(gone);

  // The folder name fits the agent and task, and a real repository is there, but it was never
  // prepared as a copy of shop. Being present isn't enough.
  const foreign = path.join(path.dirname(repo), "other-worktrees", `codex-${TASK}`);
  makeTestRepository(foreign);
  await record(foreign, "dispatch-2");
  expect(await resolveRevisionRepo(board, TASK, "codex")).toEqual(
    messageOf(
      `the recorded isolated copy (${foreign}) is not where Ostrand makes copies for this task, so it was not used.`,
    ),
  );
});
