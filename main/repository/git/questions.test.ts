/*
 * Puts the questions of this folder's modules to real repositories and compares the answers with
 * ids and paths that come from git or from the test itself. Each test gets a new folder, and
 * `emptyRepository` makes its repository one level below, so that `folder.path` serves as a place
 * outside any repository. Odd names, references and history are set up on purpose, because they
 * change what git prints.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeTestFolder, repositoryAt, type TestFolder } from "../testing/testRepository.js";
import { required, saysNoRepository } from "./answers.js";
import { checkedOut, checkedOutBeside } from "./checkedOut.js";
import { currentBranch } from "./currentBranch.js";
import { gitFoldersOf, workTreeAround } from "./folders.js";
import { gitFilePaths, sharedGitFolder } from "./gitFolder.js";
import { commitAt, headCommit } from "./headCommit.js";
import { mergeBase } from "./mergeBase.js";
import { objectIds } from "./objectIds.js";
import { topFolder, workTreeOf } from "./topFolder.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

/**
 * The branch name is fixed, so a person's own default for new repositories can't change the
 * results.
 */
function emptyRepository(name = "repository") {
  const top = path.join(folder.path, name);
  mkdirSync(path.join(top, "inside"), { recursive: true });
  const { git } = repositoryAt(top);
  git("init", "--initial-branch=main");
  return { top, git };
}

const answers = <T>(value: T) => ({ ok: true, value });

it("knows the branch before the first commit, beside references of its name, and when there is none", async () => {
  const { top, git } = emptyRepository();
  const expectHead = async (branch: string, commit: string | null) => {
    expect(await currentBranch(top)).toEqual(answers(branch));
    expect(await checkedOut(top)).toEqual(answers({ isWorkTree: true, branch, commit }));
  };
  await expectHead("main", null);
  git("commit", "--allow-empty", "-m", "first");
  const commit = git("rev-parse", "HEAD");
  // Now `main` names a tag and a branch, and git's unambiguous short name for the branch becomes
  // `heads/main`. The answer must stay `main`.
  git("tag", "main");
  await expectHead("main", commit);
  git("update-ref", "refs/heads/HEAD", "HEAD");
  await expectHead("main", commit);
  git("checkout", "--detach", "main");
  // Without a branch the answer is the word `HEAD`, even though a branch of that name exists by
  // now.
  await expectHead("HEAD", commit);
});

it("tells a missing commit from a git that can't answer", async () => {
  const { top, git } = emptyRepository();
  expect(await headCommit(top)).toMatchObject({
    code: 1,
    message: `there is no commit HEAD in ${top}`,
  });
  expect(await headCommit(folder.path)).toMatchObject({ code: 128 });
  git("commit", "--allow-empty", "-m", "first");
  git("tag", "-a", "v1", "-m", "v1");
  const commit = git("rev-parse", "HEAD");
  expect(await commitAt(top, "v1")).toEqual(answers(commit));
  // The first commit has no parent, so `HEAD^1` gives null. The line break must not turn one
  // question into two, or the later ids would move out of their places.
  const asked = ["HEAD^1", "no\nHEAD", "v1^{commit}", "HEAD^{tree}"];
  const found = [null, null, commit, git("rev-parse", "HEAD^{tree}")];
  expect(await objectIds(top, asked)).toEqual(answers(found));
});

it("finds the common commit by the commits alone", async () => {
  const { top, git } = emptyRepository();
  git("commit", "--allow-empty", "-m", "first");
  git("commit", "--allow-empty", "-m", "second");
  const [second = "", first = ""] = git("rev-list", "HEAD").split("\n");
  git("checkout", "--orphan", "other");
  git("commit", "--allow-empty", "-m", "third");
  // A graft line with a single id declares that commit to have no parents. If it were obeyed,
  // `second` and `first` would have nothing in common.
  writeFileSync(path.join(top, ".git", "info", "grafts"), `${second}\n`);
  expect(await mergeBase(top, second, first)).toEqual(answers(first));
  expect(await mergeBase(top, second, "other")).toMatchObject({ code: 1, said: "" });
  const sharedWith = async (commit: string) => required(await checkedOutBeside(top, commit)).shared;
  // HEAD is still on the orphan branch `other`, which shares no commit with `first`.
  expect(await sharedWith(first)).toBeUndefined();
  git("checkout", second);
  expect(await sharedWith(first)).toBe(first);
});

it("names folders and files whole, whatever their names end in", async () => {
  // The name holds a line break and ends in a space, so trimming git's output or splitting it into
  // lines would yield a different path.
  const { top } = emptyRepository("a\nb ");
  const inside = path.join(top, "inside");
  // Git passes over such a folder, and some sandboxes leave one.
  mkdirSync(path.join(inside, ".git"));
  expect(await topFolder(inside)).toEqual(answers(top));
  expect(workTreeAround(inside)).toBe(top);
  const own = path.join(top, ".git");
  expect(await gitFoldersOf(top)).toEqual({ own, common: own });
  expect(await sharedGitFolder(inside)).toEqual(answers(own));
  const names = ["info/exclude", "index.lock"];
  const files = names.map((name) => path.join(top, ".git", name));
  expect(await gitFilePaths(top, names)).toEqual(answers(files));
});

it("tells files of a repository from git's own and from folders outside", async () => {
  const { top, git } = emptyRepository("a\nb ");
  const own = path.join(top, ".git");
  const inside = path.join(top, "inside");
  expect(await workTreeOf(inside)).toEqual(answers({ top, commits: [] }));
  expect(await workTreeOf(inside, ["HEAD"])).toEqual(answers({ top, commits: [] }));
  git("commit", "--allow-empty", "-m", "first");
  const head = git("rev-parse", "HEAD");
  const revisions = ["HEAD", "refs/heads/main", "no", "HEAD"];
  // Four revisions give two ids: one for HEAD and the same again for the branch. Neither `no` nor
  // the HEAD after it adds any.
  const commits = [head, head];
  expect(await workTreeOf(inside, revisions)).toEqual(answers({ top, commits }));
  // Git's own folder has a repository but no work tree, so null is a successful answer here, while
  // a folder outside gives an error.
  expect(await workTreeOf(own)).toEqual(answers(null));
  expect(await checkedOut(own)).toMatchObject(answers({ isWorkTree: false }));
  for (const outside of [await workTreeOf(folder.path), await checkedOut(folder.path)]) {
    expect(!outside.ok && saysNoRepository(outside)).toBe(true);
  }
});
