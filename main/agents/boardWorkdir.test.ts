/*
 * Tries the start checks on real folders and real git repositories, because links, linked working
 * trees and git's settings decide the outcome. Each row of the large table builds a layout beside
 * or around `root/board` and returns the run's folder, and one shared body compares the result
 * with the expected refusal. The smaller tests cover a chosen repository, a missing git and the
 * parser for git's list of working trees.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { parseWorkingTrees } from "../repository/repositoryOfFolder.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { assertRepositoryOutsideBoard, assertWorkdirOutsideBoard } from "./boardWorkdir.js";

let settings: TestFolder;
beforeEach(() => {
  settings = makeTestFolder();
});
// One test replaces PATH. Without the reset, later tests would find no git.
afterEach(() => {
  settings.remove();
  vi.unstubAllEnvs();
});

const git = (folder: string, ...command: string[]) => repositoryAt(folder).git(...command);

/**
 * The openings tell which check refused: the folder's own place is compared first, and its
 * repository only if that finds nothing.
 */
const FOLDER_INSIDE = "Its folder for this run is your board folder or a folder inside it";
const FOLDER_HOLDS = "Its folder for this run contains your board folder";
const REPOSITORY_INSIDE = "The repository chosen for this task is your board folder or a folder";
const REPOSITORY_HOLDS = "The repository chosen for this task contains your board folder";

/**
 * Creates what the case needs under `root` and returns the run's folder. The board is `root/board`.
 */
type Place = (root: string) => Promise<string>;

// The last value is a part of the expected message, or null where the agent may start.
it.each<[string, Place, string | null]>([
  ["the board itself", async (root) => join(root, "board"), FOLDER_INSIDE],
  ["a folder above the board", async (root) => root, FOLDER_HOLDS],
  [
    "a folder that isn't made yet, below a link into the board",
    async (root) => {
      // As text, `root/link/new` lies beside the board. Only following the link from the nearest
      // existing folder shows that it would be made inside.
      await symlink(join(root, "board"), join(root, "link"));
      return join(root, "link", "new");
    },
    FOLDER_INSIDE,
  ],
  ["a folder in no repository", async () => makeFolder(), null],
  [
    "a repository elsewhere, though the board has one of its own",
    async (root) => {
      // The upward search from the board does find a repository here, but its storage differs from
      // that of `root/work`, so it doesn't count.
      makeTestRepository(join(root, "board"));
      makeTestRepository(join(root, "work"));
      return join(root, "work");
    },
    null,
  ],
  [
    "a linked working tree far from the repository that holds the board",
    async (root) => {
      // The run's folder is nowhere near the board. The refusal comes from git's list of working
      // trees, which also names `root`, the folder around the board.
      makeTestRepository(root);
      const tree = join(await makeFolder(), "tree");
      git(root, "worktree", "add", "--quiet", tree);
      return tree;
    },
    REPOSITORY_HOLDS,
  ],
  [
    "a repository with a working tree in the board",
    async (root) => {
      // `root/work` itself is clear of the board, but its repository has a second working tree at
      // `root/board/tree`.
      makeTestRepository(join(root, "work"));
      git(join(root, "work"), "worktree", "add", "--quiet", join(root, "board", "tree"));
      return join(root, "work");
    },
    REPOSITORY_INSIDE,
  ],
  [
    "a linked working tree of a repository whose settings place the main one in the board",
    async (root) => {
      // Neither the run's folder nor the storage touches the board. Only the `core.worktree`
      // setting makes the board a working tree of this repository.
      const work = join(root, "work");
      makeTestRepository(work);
      git(work, "worktree", "add", "--quiet", join(root, "tree"));
      git(work, "config", "core.worktree", join(root, "board"));
      return join(root, "tree");
    },
    REPOSITORY_INSIDE,
  ],
  [
    "a working tree of a bare repository",
    async (root) => {
      // `first` only serves as the source of the clone. A bare repository has no main working tree
      // to look for, and its storage lies beside the board.
      makeTestRepository(join(root, "first"));
      git(root, "clone", "--quiet", "--bare", "first", "store.git");
      git(join(root, "store.git"), "worktree", "add", "--quiet", join(root, "tree"));
      return join(root, "tree");
    },
    null,
  ],
  [
    "a repository whose storage lies apart",
    async (root) => {
      // Both folders lie beside the board, yet the start is refused: with the main working tree
      // unknown, nobody can tell whether it overlaps the board.
      await mkdir(join(root, "work"));
      git(root, "init", "--quiet", `--separate-git-dir=${join(root, "store")}`, "work");
      return join(root, "work");
    },
    "Details: git does not record which folder is the main working tree",
  ],
  [
    "storage that a hand-written file above the board names",
    async (root) => {
      // The repository's own list names only folders under `elsewhere`. The upward search from the
      // board reaches `root`, whose `.git` file leads to the same storage, and so finds the
      // overlap.
      const elsewhere = await makeFolder();
      makeTestRepository(join(elsewhere, "main"));
      git(join(elsewhere, "main"), "worktree", "add", "--quiet", join(elsewhere, "tree"));
      await writeFile(join(root, ".git"), `gitdir: ${join(elsewhere, "main", ".git")}\n`);
      return join(elsewhere, "tree");
    },
    REPOSITORY_HOLDS,
  ],
  [
    "a repository, while git can't read the one around the board",
    async (root) => {
      // The run's repository can be read. The failure comes from the search above the board, so
      // the message speaks of the board's side.
      await writeFile(join(root, ".git"), "gitdir: /nowhere\n");
      const work = join(await makeFolder(), "work");
      makeTestRepository(work);
      return work;
    },
    "git gave no answer for your board folder or a folder above it",
  ],
  [
    "a repository with a line feed in its path",
    async (root) => {
      // Git ends its answer with a line feed, so one inside the path leaves its end unclear. The
      // run is refused rather than checked against a shortened path.
      makeTestRepository(join(root, "work\n"));
      return join(root, "work\n");
    },
    "Details: git's answer was not a single absolute path",
  ],
  [
    "a repository that git can't read",
    async (root) => {
      await mkdir(join(root, "work"));
      await writeFile(join(root, "work", ".git"), "gitdir: /nowhere\n");
      return join(root, "work");
    },
    "Details: fatal: not a git repository: /nowhere",
  ],
])("judges a run in %s", async (_, place, refusal) => {
  const root = await makeFolder();
  await mkdir(join(root, "board"));
  const folder = await place(root);
  // The blanks and the capital letter show that the kind is trimmed and lowercased before it is
  // looked up.
  const check = assertWorkdirOutsideBoard(" Codex ", folder, join(root, "board"));
  if (refusal === null) return expect(await check).toBeUndefined();
  // If the check wrongly passes, this is undefined instead of a message, and the next expectation
  // fails.
  const message = await check.catch((error: Error) => error.message);
  expect(message).toMatch(/^Codex was not started\. /);
  expect(message).toContain(refusal);
});

it("refuses a chosen repository with a text about the repository", async () => {
  const root = await makeFolder();
  await mkdir(join(root, "board"));
  await expect(assertRepositoryOutsideBoard("kimi", root, join(root, "board"))).rejects.toThrow(
    `Kimi was not started. ${REPOSITORY_HOLDS}`,
  );
});

it("starts no unchecked writer where git is missing, and asks nothing about other agents", async () => {
  const [work, board] = [await makeFolder(), await makeFolder()];
  // The board folder is empty, so a search through this PATH finds no git.
  vi.stubEnv("PATH", board);
  await expect(assertWorkdirOutsideBoard("codex", work, board)).rejects.toThrow(
    "Details: git was not found",
  );
  // This run would work in the board itself, but the check returns before comparing folders,
  // because this kind has no label for writing without asking.
  await assertWorkdirOutsideBoard("claude-code", board, board);
});

// An empty field ends each record, so the first row yields `/a` as not bare and `/b` as bare. A
// list that breaks off before that field, a relative path or a line feed in a path makes the whole
// answer unusable, not just one record.
it.each([
  ["worktree /a\0HEAD 1\0branch x\0\0worktree /b\0bare\0\0", [false, true]],
  ["worktree /a\0HEAD 1\0", undefined],
  ["worktree a\0\0", undefined],
  ["worktree /a\nb\0\0", undefined],
  ["", undefined],
])("reads git's list of working trees: %j", (text, bare) => {
  expect(parseWorkingTrees(text)?.map((tree) => tree.bare)).toEqual(bare);
});
