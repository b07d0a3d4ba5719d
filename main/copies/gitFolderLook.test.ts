/*
 * Puts links, pipes and sockets where git expects plain files or folders, and checks what
 * lookAtGitFolder and prepareWorkspace say about them. Before each test, a new repository gets a
 * copy on the lane's branch, and the shared variables point at both. The tests then alter that
 * copy's git data or move its HEAD, and look again.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { lookAtGitFolder } from "./gitFolderLook.js";

let shop: TestRepository;
let copy: TestRepository;
let own: string;
let secret: string;
const branch = "cv/codex/TASK-1";
const look = () => lookAtGitFolder({ folder: copy.top, branch });

beforeEach(async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  shop = makeTestRepository(path.join(folder.path, "shop"));
  copy = repositoryAt((await prepareWorkspace(shop.top, "codex", "TASK-1")).workspace);
  own = path.join(shop.top, ".git/worktrees", path.basename(copy.top));
  secret = path.join(folder.path, "secret");
  // The links lead here, so a change to this text would show that something wrote through one.
  writeFileSync(secret, "kept");
});

test("nothing stands in the way in a copy as git leaves it", async () => {
  copy.commit({ "list.txt": "" });
  expect(await look()).toEqual({ problem: null, leadBack: null });
  expect(await lookAtGitFolder({ folder: shop.top })).toEqual({ problem: null, leadBack: null });
});

// The first and third places lie in the copy's own git folder, which is searched as a whole. The
// others are checked part by part along the branch name: for cv/codex/TASK-1, refs/heads/cv passes
// as a folder, then refs/heads/cv/codex is reported as a link.
test.each([
  ["the message of a commit", () => path.join(own, "COMMIT_EDITMSG")],
  ["the log of a branch", () => path.join(shop.top, ".git/logs/refs/heads", branch)],
  ["the log of the copy", () => path.join(own, "logs/HEAD")],
  ["the folder of a branch", () => path.join(shop.top, ".git/refs/heads/cv/codex")],
])("names a link in place of %s, which a commit would follow", async (_, place) => {
  rmSync(place(), { recursive: true, force: true });
  symlinkSync(secret, place());
  const { problem } = await look();
  expect(problem).toContain(`something at ${place()}`);
  const [, command = ""] = /“(rm .+?)”/.exec(problem ?? "") ?? [];
  // Runs the advice as the message words it. On a link, rm -r removes the link and leaves its
  // target.
  execFileSync("sh", ["-c", command]);
  expect((await look()).problem).toBeNull();
  expect(readFileSync(secret, "utf8")).toBe("kept");
});

test("the socket of git's file watcher stops no second round, but all else of that kind does", async () => {
  const again = () => prepareWorkspace(shop.top, "codex", "TASK-1");
  const place = path.join(own, "fsmonitor--daemon.ipc");
  // The path at which a socket is made has to be short.
  const made = path.join(path.dirname(secret), "s");
  const watcher = createServer().listen(made);
  onTestFinished(() => void watcher.close());
  await once(watcher, "listening");
  renameSync(made, place);
  expect(await again()).toMatchObject({ workspace: copy.top });
  const index = path.join(own, "index");
  renameSync(index, `${index}.kept`);
  // The same socket is refused here, because the exception needs both the type and the watcher's
  // name.
  renameSync(place, index);
  await expect(again()).rejects.toThrow(`something at ${index}`);
  renameSync(index, place);
  renameSync(`${index}.kept`, index);
  for (const put of [() => execFileSync("mkfifo", [place]), () => symlinkSync(secret, place)]) {
    rmSync(place);
    put();
    await expect(again()).rejects.toThrow(`something at ${place}`);
  }
});

test("a named pipe in place of a copy's HEAD is named before the next copy is made", async () => {
  const head = path.join(own, "HEAD");
  rmSync(head);
  execFileSync("mkfifo", [head]);
  // The look uses lstat, which doesn't open the pipe, whereas reading it would wait for a writer.
  expect((await look()).problem).toContain(`“ref: refs/heads/${branch}”`);
  await expect(prepareWorkspace(shop.top, "codex", "TASK-2")).rejects.toThrow(head);
});

test("the lane's branch comes before a commit, with what was committed elsewhere", async () => {
  copy.git("symbolic-ref", "HEAD", "refs/heads/main");
  expect((await look()).leadBack).toBe(`checkout ${branch}`);
  copy.git("checkout", "--quiet", "-b", "feature");
  copy.commit({ "list.txt": "" });
  // The lane's tip is now an ancestor of the new commit, so -B can move the branch there without
  // losing anything.
  expect((await look()).leadBack).toBe(`checkout -B ${branch}`);
});
