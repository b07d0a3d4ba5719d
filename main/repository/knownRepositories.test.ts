/*
 * Tests which repositories git may run in when a board's record names folders that the operator
 * never chose. Each test makes real repositories on disk, and most write paths into the board's
 * event chain and then ask whether git is kept out, before or after `knowRepository` accepts one.
 * Calling `judgeRepositories` again on the same data folder reads the saved answers anew, as after
 * a restart. The tests share one temporary folder and the module's state, so `beforeEach` makes
 * new board and data folders and judges again.
 */
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { dispatchOf, pinOf } from "../board/lanes/testing/chain.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { openBoardFolder } from "../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { tryGit } from "./git/runner.js";
import {
  assertMayRunIn,
  judgeRepositories,
  knowRepository,
  unknownRepositoriesIn,
  whyNotLookedAt,
} from "./knownRepositories.js";
import {
  fetchMissingWith,
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "./testing/testRepository.js";

let folder: TestFolder;
const at = (...names: string[]) => path.join(folder.path, ...names);
const board = () => at("board");

beforeAll(() => {
  folder = makeTestFolder();
});
afterAll(() => folder.remove());

// Only these two folders are emptied. Repositories stay until the end, so each test needs names of
// its own for them.
beforeEach(async () => {
  for (const name of ["board", "data"]) await rm(at(name), { recursive: true, force: true });
  await mkdir(at("data"));
  await mkdir(board());
  await openBoardFolder(board(), { connect: true });
  await judgeRepositories(at("data"));
});

/** A repository with a copy that the board's record names. */
async function nameCopy(name: string) {
  const { top, git } = makeTestRepository(at(name), { "list.txt": "unsorted\n" });
  const copy = at(`${name}-worktrees`, "codex-TASK-0007");
  git("worktree", "add", "--quiet", copy);
  await record(copy);
  return { top, copy };
}

/**
 * `changes` overrides fields of the dispatch, such as `workspace`. The chain is read after each
 * line, so a test can ask about the folder at once.
 */
async function record(copy: string, changes: object = {}): Promise<void> {
  const dispatch = dispatchOf("TASK-0007", "codex", { pin: pinOf(copy) });
  await appendBoardEventLine(board(), { ...dispatch, ...changes });
  await walkAnchoredEventChain(eventPathOf(board()));
}

const mayLookAt = async (place: string) => (await whyNotLookedAt(place)) === null;

it("keeps git out of a repository that only a board names, wherever it is entered", async () => {
  const { top, copy } = await nameCopy("theirs");
  const own = makeTestRepository(at("own"), { "list.txt": "" });
  const inner = makeTestRepository(path.join(copy, "inner"), { "list.txt": "" });
  // The repository itself, its copy, its git folder, and a separate repository inside the copy.
  const places = [top, copy, path.join(top, ".git"), inner.top];
  for (const place of places) expect(await tryGit(place, ["rev-parse", "HEAD"]), place).toBeNull();
  expect(await tryGit(own.top, ["rev-parse", "HEAD"])).not.toBeNull();
  const { chained } = await walkAnchoredEventChain(eventPathOf(board()));
  // The board names the copy, but the question is about the repository that it belongs to.
  expect(await unknownRepositoriesIn(chained)).toEqual([{ folder: top, taskIds: ["TASK-0007"] }]);

  await knowRepository(top);
  for (const place of places) expect(await mayLookAt(place), place).toBe(true);
  expect(await unknownRepositoriesIn(chained)).toEqual([]);
  await judgeRepositories(at("data"));
  expect(await mayLookAt(copy)).toBe(true);
});

/** How a sender can write the path of his repository, and what his repository can look like. */
const disguises: Record<string, (top: string, git: (...args: string[]) => string) => unknown> = {
  "a path beside another one": (top) => record(at("gone"), { workspace: top }),
  "a relative path": (top) => record(path.relative(process.cwd(), top)),
  "a blank at its end": (top) => record(`${top} `),
  "a way through a link": async (top) => {
    await mkdir(at("far", "away"), { recursive: true });
    await symlink(at("far", "away"), at("link"));
    // Read as text, `link/..` cancels out and leaves the repository's path. The system follows the
    // link first and ends in `far`, where no such folder exists.
    await record(`${at("link")}/../${path.basename(top)}`);
  },
  "a git folder that is named as only git reads it": async (top) => {
    await rename(path.join(top, ".git"), at("elsewhere"));
    // Git drops the line end with its carriage return; whoever keeps the return looks for a folder
    // that doesn't exist.
    await writeFile(path.join(top, ".git"), `gitdir: ${at("elsewhere")}\r\n`);
    await record(top);
  },
  "a git folder behind a link, which only the system follows": async (top) => {
    await mkdir(at("away", "inner"), { recursive: true });
    await rename(path.join(top, ".git"), at("away", "store"));
    await symlink(at("away", "inner"), path.join(top, "L"));
    // The other way round: as text this is `store` in the work tree, but the system follows `L` to
    // `away/inner` and goes up to `away/store`, where the git folder is.
    await writeFile(path.join(top, ".git"), "gitdir: L/../store\n");
    await record(top);
  },
  "a git folder whose name isn't UTF-8": async (top) => {
    // The byte 0xff never occurs in UTF-8, so a name read as a string would no longer lead to the
    // folder. Hence the buffers.
    const name = Buffer.concat([Buffer.from(at("store")), Buffer.from([0xff])]);
    await rename(path.join(top, ".git"), name);
    await writeFile(path.join(top, ".git"), Buffer.concat([Buffer.from("gitdir: "), name]));
    await record(top);
  },
  "a link to a branch in place of HEAD": async (top, git) => {
    // Once packed, the branch has no file of its own, so the link that replaces HEAD leads
    // nowhere. Git reads the link's text as the branch's name.
    git("pack-refs", "--all");
    await rm(path.join(top, ".git", "HEAD"));
    await symlink("refs/heads/main", path.join(top, ".git", "HEAD"));
    await record(top);
  },
};

it.each(Object.entries(disguises))("keeps git out behind %s", async (name, disguise) => {
  const { top, git } = makeTestRepository(at(`theirs ${name}`), { "list.txt": "" });
  expect(await tryGit(top, ["rev-parse", "HEAD"])).not.toBeNull();
  await disguise(top, git);
  // The test's own git still works there, so the null below comes from the refusal and not from a
  // broken repository.
  expect(git("rev-parse", "HEAD")).not.toBe("");
  expect(await tryGit(top, ["rev-parse", "HEAD"])).toBeNull();
});

it("starts no program of a repository in which the operator never started a task", async () => {
  const repository = makeTestRepository(at("chosen"), { "list.txt": "unsorted\n" });
  const { top, git } = repository;
  const list = git("rev-parse", "HEAD:list.txt");
  const trace = at("trace");
  // Both commands append to the same file, which thereby shows whether git started either: one to
  // fetch an object, one to ask which files changed.
  fetchMissingWith(repository, `echo fetch >> '${trace}';`, list);
  git("config", "core.fsmonitor", `echo watch >> '${trace}';`);
  const look = async () => {
    await tryGit(top, ["cat-file", "-p", list]);
    await tryGit(top, ["ls-files", "--modified"]);
    return await readFile(trace, "utf8").catch(() => "");
  };
  expect(await look()).toBe("");
  await knowRepository(top);
  expect(new Set((await look()).trim().split("\n"))).toEqual(new Set(["fetch", "watch"]));
});

it("doesn't take a folder for a copy of a known repository because it says so", async () => {
  const own = await nameCopy("mine");
  await knowRepository(own.top);
  const storage = path.join(own.top, ".git");
  const entry = path.join(own.copy, ".git");
  const forged = at("forged-worktrees", "codex-TASK-0008");
  const pointer = path.join(forged, ".git");
  const gitFolder = at("forged-folder");
  await mkdir(gitFolder);
  // Imitates what git keeps for a linked worktree: `commondir` leads to the known repository and
  // `gitdir` back to the forged copy. But this folder lies outside that repository.
  await writeFile(path.join(gitFolder, "commondir"), storage);
  await writeFile(path.join(gitFolder, "gitdir"), pointer);
  // In turn: the real copy's pointer, a pointer to the repository's own git folder, one to the
  // forged folder, and links to the git folder and to the real copy's pointer.
  const forgeries = [
    async () => writeFile(pointer, await readFile(entry)),
    () => writeFile(pointer, `gitdir: ${storage}\n`),
    () => writeFile(pointer, `gitdir: ${gitFolder}\n`),
    () => symlink(storage, pointer),
    () => symlink(entry, pointer),
  ];
  await mkdir(forged, { recursive: true });
  await record(forged);
  for (const forge of forgeries) {
    await rm(pointer, { force: true });
    await forge();
    expect(await mayLookAt(own.copy)).toBe(true);
    expect(await mayLookAt(forged), forge.toString()).toBe(false);
  }
});

it("asks again when another repository has taken the place of a known copy", async () => {
  const { top, copy } = await nameCopy("before");
  await knowRepository(top);
  const { chained } = await walkAnchoredEventChain(eventPathOf(board()));
  expect(await unknownRepositoriesIn(chained)).toEqual([]);
  const other = makeTestRepository(at("after"), { "list.txt": "" });
  // The copy's path stays the same, but it now leads to a repository that nobody was asked about.
  await writeFile(path.join(copy, ".git"), `gitdir: ${path.join(other.top, ".git")}\n`);
  expect(await mayLookAt(copy)).toBe(false);
  expect(await unknownRepositoriesIn(chained)).toMatchObject([{ folder: copy }]);
});

it("knows a repository again that was renamed, and whatever the operator puts in its place", async () => {
  const { top, copy } = await nameCopy("named");
  await knowRepository(top);
  await judgeRepositories(at("data"));
  await rename(top, at("renamed"));
  // Rewrites the links between repository and copy, which still held the old path.
  repositoryAt(at("renamed")).git("worktree", "repair", copy);
  expect(await mayLookAt(copy)).toBe(true);

  // The folder with all of his repositories is moved, and a link left in its place.
  const [own, moved] = [at("code"), at("disk")];
  await knowRepository(makeTestRepository(path.join(own, "shop"), { "list.txt": "" }).top);
  await rename(own, moved);
  await symlink(moved, own);
  await record(path.join(moved, "shop"));
  await judgeRepositories(at("data"));
  expect(await mayLookAt(path.join(own, "shop"))).toBe(true);

  const { git } = repositoryAt(folder.path);
  // A new clone at the known path is accepted, even with a setting that names a program.
  git("clone", "--quiet", "--config", "core.fsmonitor=./own", at("renamed"), top);
  expect(await mayLookAt(top)).toBe(true);
});

it("has a file from the first start on, without which agents' tools would look everywhere", async () => {
  expect(await readdir(at("data"))).toEqual(["known-repositories.json"]);
});

it("takes an answer that can't be written, and holds to it until the console quits", async () => {
  expectMessages("known-repositories.json wasn't written: ENOENT");
  const { copy } = await nameCopy("unwritten");
  // Without its folder the file can't be written, so the answer is kept in memory alone.
  await rm(at("data"), { recursive: true });
  await knowRepository(copy);
  expect(await mayLookAt(copy)).toBe(true);
});

it("says that a repository was moved, and runs nothing in its copies", async () => {
  const { top, copy } = await nameCopy("moved");
  await knowRepository(top);
  await expect(assertMayRunIn(copy)).resolves.toBeUndefined();
  await rename(top, `${top}-away`);
  const { chained } = await walkAnchoredEventChain(eventPathOf(board()));
  // No question is asked, as the operator has already answered it; the message tells how to
  // reconnect the copy.
  expect(await unknownRepositoriesIn(chained)).toEqual([]);
  expect((await whyNotLookedAt(copy))?.message).toContain("run “git worktree repair”");
  const plain = at("plain-worktrees", "codex-TASK-0009");
  await mkdir(plain, { recursive: true });
  await record(plain);
  for (const place of [copy, plain]) {
    await expect(assertMayRunIn(place)).rejects.toThrow("isn't a copy that git can read");
  }
});

it("refuses a repository that comes to its place after the board, and takes earlier answers", async () => {
  const { top, copy } = await nameCopy("late");
  await rename(top, `${top}-away`);
  expect(await mayLookAt(copy)).toBe(false);
  await rename(`${top}-away`, top);
  expect(await mayLookAt(copy)).toBe(false);
  // Saved answers are paths of git folders, here written by hand and then read by
  // `judgeRepositories`.
  const answers = { version: 1, repositories: [path.join(top, ".git")] };
  await writeFile(at("data", "known-repositories.json"), JSON.stringify(answers));
  await judgeRepositories(at("data"));
  expect(await mayLookAt(copy)).toBe(true);
});
