/*
 * Runs the whole-file functions in real temporary folders while chosen system calls fail on
 * purpose. A hook is given the name of a call and may throw a system error code in its place;
 * otherwise the real call goes ahead. Each test also lists the folder, because a temporary file
 * left behind would show up there.
 */
import { spawnSync } from "node:child_process";
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { realFileEffects } from "./fileEffects.js";
import { type FileHook, fileError, withFileHook } from "./testing/fileHook.js";
import { makeFolder } from "./testing/folders.js";
import { createWholeFile, replaceUnlessChanged, writeFileAtomic } from "./wholeFiles.js";

const hooked = (hook: FileHook) => withFileHook(hook, realFileEffects);

it("replaces a file once another program lets go of it, and leaves no temporary file", async () => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  await writeFile(file, "old");
  let refusals = 3;
  const held = hooked(({ name }) => {
    if (name === "rename" && refusals-- > 0) throw fileError("EBUSY");
  });
  await writeFileAtomic(file, "new", { effects: held, mode: 0o600 });
  // The refused calls see 3, 2 and 1. The fourth sees 0, goes through and leaves -1, so this
  // proves that there were exactly four attempts.
  expect(refusals).toBe(-1);
  expect(await readFile(file, "utf8")).toBe("new");
  expect((await stat(file)).mode & 0o777).toBe(0o600);

  await expect(writeFileAtomic(folder, "newer")).rejects.toThrow();
  expect(await readFile(file, "utf8")).toBe("new");
  expect(await readdir(folder)).toEqual(["file"]);
});

it.each([
  ["with hard links", false],
  ["without hard links", true],
])("creates a file once, %s", async (_, withoutLinks) => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  // Without links, `placeNewFile` falls back to a copy, and the exclusive open of the target
  // decides who wins.
  const effects = hooked(({ name }) => {
    if (withoutLinks && name === "link") throw fileError("EPERM");
  });
  // Both calls start before either is awaited, so either may win. The expected content is
  // therefore taken from the answers.
  const made = ["one", "two"].map((content) => createWholeFile(file, content, { effects }));
  const answers = await Promise.all(made);
  expect(answers.filter(Boolean)).toHaveLength(1);
  expect(await readFile(file, "utf8")).toBe(answers[0] ? "one" : "two");
  expect(await readdir(folder)).toEqual(["file"]);
  // On Windows, nobody could delete one that stays open. If another is closed meanwhile, `ls` ends with
  // an error.
  const open = spawnSync("ls", ["-l", `/proc/${process.pid}/fd`], { encoding: "utf8" });
  expect(open.stdout).not.toContain(folder);
});

it("removes what it could write only half, on a disk without hard links", async () => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  // The refused link forces the copy. Only the sync of the target fails, so the temporary file is
  // complete and the error strikes the copy, which must then be removed too.
  const full = hooked(({ name, file: target }) => {
    if (name === "link" || (name === "handle.sync" && target === file)) throw fileError("ENOSPC");
  });
  await expect(createWholeFile(file, "text", { effects: full })).rejects.toThrow("ENOSPC");
  expect(await readdir(folder)).toEqual([]);
});

it("keeps a manual change that was made after the file was read", async () => {
  const folder = await makeFolder();
  const file = join(folder, "guard.json");
  await writeFile(file, "by hand");
  // Both texts are 7 bytes long, so the size check passes and only the comparison of the bytes can
  // refuse.
  expect(await replaceUnlessChanged(file, Buffer.from("as read"), "mine")).toBe(false);
  expect(await replaceUnlessChanged(file, undefined, "mine")).toBe(false);
  expect(await readFile(file, "utf8")).toBe("by hand");
  expect(await replaceUnlessChanged(file, Buffer.from("by hand"), "mine")).toBe(true);
  expect(await readdir(folder)).toEqual(["guard.json"]);
});
