/*
 * Compares paths by spelling, by network computer and by what the disk says. The tables name the
 * platform or need none, so Windows and macOS rules are checked on any system without the disk.
 * The last test makes real folders and a link, because the answer of `sameFolder` depends on the
 * volume.
 */
import { mkdir, symlink } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { computerInPath, isUsuallySamePath, sameFolder, samePath } from "./paths.js";
import { makeFolder } from "./testing/folders.js";

// Only the darwin rows expect two different answers. On Linux a backslash is part of a name, so
// `/a\b` isn't `/a/b`.
test.each<[string, string, NodeJS.Platform, surely: boolean, usually: boolean]>([
  ["/Work/App", "/Work/x/../App/", "linux", true, true],
  ["/Work/App", "/work/app", "linux", false, false],
  ["/Work/App", "/work/app", "darwin", false, true],
  ["/caf\u00e9", "/cafe\u0301", "linux", false, false],
  ["/caf\u00e9", "/cafe\u0301", "darwin", false, true],
  ["/a\\b", "/a/b", "linux", false, false],
  ["C:\\Work\\App", "c:/work/app/", "win32", true, true],
  ["C:\\Work\\App", "D:\\Work\\App", "win32", false, false],
])("%s and %s on %s: surely one place %s, usually %s", (one, other, platform, surely, usually) => {
  expect(samePath(one, other, platform)).toBe(surely);
  expect(isUsuallySamePath(one, other, platform)).toBe(usually);
});

// In `\\?\C:\x` the prefix is skipped and `C:` is read as the name, which is then rejected as a
// drive.
test.each([
  ["//Server/share/x", "server"],
  ["\\\\?\\unc\\server\\x", "server"],
  ["\\\\?\\C:\\x", undefined],
  ["Z:\\x", undefined],
])("%s lies on the computer %s", (target, computer) => {
  expect(computerInPath(target)).toBe(computer);
});

test("the disk says which paths lead to one folder, also in which letter case", async () => {
  const folder = await makeFolder();
  const [real, link, other] = ["App", "link", "other"].map((name) => path.join(folder, name));
  if (!real || !link || !other) throw new Error("three paths were joined");
  await mkdir(real);
  await mkdir(other);
  // The link type matters only on Windows, where a junction needs no special rights.
  await symlink(real, link, "junction");
  expect(sameFolder(real, link)).toBe(true);
  expect(sameFolder(real, other)).toBe(false);
  // Where another spelling is a folder of its own, the volume distinguishes letter case.
  const spelling = path.join(folder, "aPP");
  const isOther = await mkdir(spelling).then(
    () => true,
    () => false,
  );
  // If the volume ignores letter case, `mkdir` fails because `App` is already there, and both
  // spellings must count as one folder.
  expect(sameFolder(real, spelling)).toBe(!isOther);
});
