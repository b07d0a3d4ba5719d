/*
 * Tests repository ids on real repositories, work trees and links, and the path rules and the
 * limiter on their own. Each test gets a new folder, removed afterwards, in which `board` stands
 * for the opened board. `idsOf` asks as a window would, with `shop` as the only root unless others
 * are given, and throws when the whole request is refused.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { pause } from "../platform/heldFiles.js";
import { createLimiter } from "./lookupLimiter.js";
import {
  gitCommonDir,
  isLocalAbsolutePath,
  isSafePointer,
  resolveRepoIdentities,
} from "./repoIdentity.js";
import { makeTestFolder, makeTestRepository, type TestFolder } from "./testing/testRepository.js";

let folder: TestFolder;
const at = (...names: string[]) => path.join(folder.path, ...names);
beforeEach(() => {
  folder = makeTestFolder();
  mkdirSync(at("board"));
});
afterEach(() => folder.remove());

async function idsOf(workspaces: unknown[], roots: unknown[] = [at("shop")]) {
  const input = { boardFolderPath: at("board"), workspaces, roots };
  // The slash at the end must not keep the opened board from being recognized.
  const answer = await resolveRepoIdentities(input, { knownBoards: [`${at("board")}/`] });
  if (!answer.ok) throw new Error(answer.reason);
  return answer.ids;
}

describe("the ids of folders", () => {
  beforeEach(() => {
    const shop = makeTestRepository(at("shop"), { "src/a": "" });
    // Allowed without being a root itself, because it lies in the folder of copies beside `shop`.
    shop.git("worktree", "add", "--quiet", at("shop-worktrees", "copy"));
    makeTestRepository(at("board", "notes"));
    makeTestRepository(at("secret"));
  });

  it("are the same for all work trees of a repository, and reveal nothing else", async () => {
    const copy = at("shop-worktrees", "copy");
    // Without a HEAD in it, this folder must not end the search, which goes on up to `shop`.
    mkdirSync(at("shop", "src", ".git"));
    // Of seven entries, the number is dropped and the repeated copy counts once, which leaves
    // five.
    const ids = await idsOf([at("shop", "src"), copy, "notes", at("secret"), at("board"), 7, copy]);
    expect(Object.keys(ids)).toHaveLength(5);
    expect(ids[copy]).toMatch(/^repo-[0-9a-f]{16}$/);
    expect(ids[at("shop", "src")]).toBe(ids[copy]);
    expect(ids.notes).toMatch(/^repo-/);
    expect(ids.notes).not.toBe(ids[copy]);
    // `secret` is outside the allowed folders. The board is allowed but has no `.git`, and the
    // search ends there.
    expect([ids[at("secret")], ids[at("board")]]).toEqual([null, null]);
  });

  it("never come from outside the allowed folders", async () => {
    // By its path the link is inside `shop`, so only the check of its real path can refuse it.
    symlinkSync(at("secret"), at("shop", "link"));
    mkdirSync(at("board", "pointer"));
    writeFileSync(at("board", "pointer", ".git"), `gitdir: ${at("secret", ".git")}\n`);
    const [link, pointer] = [at("shop", "link"), at("board", "pointer")];
    expect(await idsOf([link, pointer])).toEqual({ [link]: null, [pointer]: null });
    // A linked folder of copies must not make its target an allowed root. Each request resolves
    // the roots anew, so the next one sees the change.
    renameSync(at("shop-worktrees"), at("elsewhere"));
    symlinkSync(at("elsewhere"), at("shop-worktrees"));
    const copy = at("shop-worktrees", "copy");
    expect(await idsOf([copy])).toEqual({ [copy]: null });
  });

  it("are for the board that the window opened", async () => {
    const ask = (input: unknown) => resolveRepoIdentities(input, { knownBoards: [at("board")] });
    // Each input passes the checks that come before the one it fails.
    const reasons = [
      [null, "invalid input"],
      [{ boardFolderPath: "board" }, "boardFolderPath must be a local absolute path"],
      [{ boardFolderPath: at("shop"), workspaces: [] }, "not a board this window opened"],
      [{ boardFolderPath: at("board") }, "workspaces must be a list"],
    ] as const;
    for (const [input, reason] of reasons) expect(await ask(input)).toEqual({ ok: false, reason });
  });
});

it("looks at 40 folders and never above the last one allowed", async () => {
  const { top } = makeTestRepository(at("deep"));
  const below = (levels: number) => path.join(top, ...Array.from({ length: levels }, () => "d"));
  mkdirSync(below(40), { recursive: true });
  // From 39 levels down, `top` is the fortieth folder looked at. From 40 it would be the
  // forty-first.
  expect(await gitCommonDir(below(39), folder.path)).toBe(path.join(top, ".git"));
  expect(await gitCommonDir(below(40), folder.path)).toBeNull();
  expect(await gitCommonDir(below(2), below(1))).toBeNull();
});

it("knows local paths and safe pointers by their text", () => {
  const local = ["C:\\a", "c:/a", "C:a", "\\\\srv\\x", "C:\\a\\con.txt", "/a"];
  expect(local.filter((value) => isLocalAbsolutePath(value, "win32"))).toEqual(["C:\\a", "c:/a"]);
  // `C:a` and `\a` depend on the current folder or drive, whereas `../a` is resolved against a
  // known folder.
  const pointers = ["../a", "C:\\a", "C:a", "\\a", "//srv/a", ""];
  expect(pointers.filter((value) => isSafePointer(value, "win32"))).toEqual(["../a", "C:\\a"]);
});

it("limits simultaneous lookups, and a late one still counts", async () => {
  const limiter = createLimiter(1, { maxQueue: 1 });
  let finish = () => {};
  // The deadline has passed when the limiter looks, so this task never starts.
  const slow = limiter.run(
    () => new Promise<void>((resolve) => (finish = resolve)),
    performance.now(),
  );
  expect(await slow).toBeNull();
  const running = limiter.run(
    () => new Promise<string>((resolve) => (finish = () => resolve("a"))),
    performance.now() + 5000,
  );
  const waiting = limiter.run(async () => "b", performance.now() + 30);
  // One task runs and one waits, so the queue is full and this one gets null at once.
  expect(await limiter.run(async () => "c", performance.now() + 5000)).toBeNull();
  await pause(40);
  // This call drops the overdue `b` and takes its place in the queue, then waits until `finish`
  // ends `a`.
  const last = limiter.run(async () => "d", performance.now() + 5000);
  expect(await waiting).toBeNull();
  finish();
  expect(await Promise.all([running, last])).toEqual(["a", "d"]);
});
