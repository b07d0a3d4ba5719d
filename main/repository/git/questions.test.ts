import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeTestFolder, repositoryAt, type TestFolder } from "../testing/testRepository.js";
import { saysNoRepository } from "./answers.js";
import { currentBranch } from "./currentBranch.js";
import { gitFilePaths, ownGitFolder, sharedGitFolder } from "./gitFolder.js";
import { commitAt, headCommit } from "./headCommit.js";
import { isWorkTree } from "./isWorkTree.js";
import { mergeBase } from "./mergeBase.js";
import { topFolder } from "./topFolder.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

function emptyRepository(name = "repository") {
  const top = path.join(folder.path, name);
  mkdirSync(path.join(top, "inside"), { recursive: true });
  const { git } = repositoryAt(top);
  git("init", "--initial-branch=main");
  return { top, git };
}

const answers = <T>(value: T) => ({ ok: true, value });

it("knows the branch before the first commit, beside a tag of its name, and when there is none", async () => {
  const { top, git } = emptyRepository();
  expect(await currentBranch(top)).toEqual(answers("main"));
  git("commit", "--allow-empty", "-m", "first");
  git("tag", "main");
  expect(await currentBranch(top)).toEqual(answers("main"));
  git("checkout", "--detach");
  expect(await currentBranch(top)).toEqual(answers("HEAD"));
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
  expect(await commitAt(top, "v1")).toEqual(answers(git("rev-parse", "HEAD")));
});

it("finds the common commit by the commits alone", async () => {
  const { top, git } = emptyRepository();
  git("commit", "--allow-empty", "-m", "first");
  git("commit", "--allow-empty", "-m", "second");
  const [second = "", first = ""] = git("rev-list", "HEAD").split("\n");
  git("checkout", "--orphan", "other");
  git("commit", "--allow-empty", "-m", "third");
  writeFileSync(path.join(top, ".git", "info", "grafts"), `${second}\n`);
  expect(await mergeBase(top, second, first)).toEqual(answers(first));
  expect(await mergeBase(top, second, "other")).toMatchObject({ code: 1, said: "" });
});

it("names folders and files whole, whatever their names end in", async () => {
  const { top } = emptyRepository("a\nb ");
  const inside = path.join(top, "inside");
  expect(await topFolder(inside)).toEqual(answers(top));
  expect(await ownGitFolder(inside)).toEqual(answers(path.join(top, ".git")));
  expect(await sharedGitFolder(inside)).toEqual(answers(path.join(top, ".git")));
  const names = ["info/exclude", "index.lock"];
  const files = names.map((name) => path.join(top, ".git", name));
  expect(await gitFilePaths(top, names)).toEqual(answers(files));
});

it("tells files of a repository from git's own and from folders outside", async () => {
  const { top } = emptyRepository();
  expect(await isWorkTree(top)).toEqual(answers(true));
  expect(await isWorkTree(path.join(top, ".git"))).toEqual(answers(false));
  const outside = await isWorkTree(folder.path);
  expect(!outside.ok && saysNoRepository(outside)).toBe(true);
});
