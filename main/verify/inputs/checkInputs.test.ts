/*
 * Runs the reader on real files in a temporary folder and compares the states and digests with
 * values built by hand. The setup relies on Unix means such as `mkfifo` and execute bits. The last
 * cases only rewrite link targets as text.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { chmod, mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { captureCheckInputs, normalizeLinkTarget, readCheckInputs } from "./checkInputs.js";

let above: string;
let copy: string;
beforeEach(async () => {
  // Npm settings keys are walked from the root and stop at the first link. Without `realpath`, a
  // link in the temporary path itself would be reported instead of `linked`.
  above = await realpath(await mkdtemp(path.join(tmpdir(), "check-inputs-")));
  copy = path.join(above, "copy");
  await mkdir(path.join(copy, "node_modules", ".bin"), { recursive: true });
});
afterEach(() => rm(above, { recursive: true, force: true }));

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");
const bin = () => path.join(copy, "node_modules", ".bin");

// `.cargo` is a plain file, so `.cargo/config` counts as absent. The settings path ends at the
// linked folder, which `via` names, and never reaches the `.npmrc` behind it.
it("recognises everything that can be at a key", async () => {
  await writeFile(path.join(copy, ".npmrc"), "x");
  await writeFile(path.join(copy, "run"), "x");
  await chmod(path.join(copy, "run"), 0o755);
  await writeFile(path.join(copy, ".cargo"), "");
  await symlink("copy/run", path.join(above, ".yarnrc"));
  await symlink("copy", path.join(above, "linked"));
  // Opening a pipe that has no writer would block, so the type must come from `lstat` alone.
  execFileSync("mkfifo", [path.join(copy, "go.work")]);
  const settings = `npm-userconfig:${above}/linked/.npmrc`;
  const keys = [".npmrc", "run", ".cargo/config", "../.yarnrc", settings, "go.work", "none"];
  expect(await readCheckInputs(copy, [...keys, "node_modules/.bin"])).toEqual([
    { at: ".npmrc", state: "file", sha256: sha256("x") },
    { at: "run", state: "file", sha256: sha256("x"), exec: true },
    { at: ".cargo/config", state: "absent" },
    { at: "../.yarnrc", state: "link", via: "../.yarnrc", target: "copy/run" },
    { at: settings, state: "link", via: `${above}/linked`, target: "copy" },
    { at: "go.work", state: "other" },
    { at: "none", state: "absent" },
    { at: "node_modules/.bin", state: "folder", entries: 0, sha256: sha256("") },
  ]);
});

// Names sort by their UTF-8 bytes: U+FFEE starts with EF, U+1F600 with F0. Comparing strings would
// reverse them, because the surrogate D83D is below FFEE. The link `run` points to nothing and is
// still digested by its target text.
it("digests a folder by the bytes of its names", async () => {
  await symlink("../tool/bin/run", path.join(bin(), "run"));
  await writeFile(path.join(bin(), "\u{1f600}"), "x");
  await writeFile(path.join(bin(), "\uffee"), "y");
  await mkdir(path.join(bin(), "b"));
  const expected = [
    "folder\0b\0\0",
    "link\0run\0../tool/bin/run\0",
    `file\0\uffee\0${sha256("y")}\0`,
    `file\0\u{1f600}\0${sha256("x")}\0`,
  ].join("");
  expect(await readCheckInputs(copy, ["node_modules/.bin"])).toEqual([
    { at: "node_modules/.bin", state: "folder", entries: 4, sha256: sha256(expected) },
  ]);
});

// The files hold 4 + 4 bytes, so 2 entries and 8 bytes are just enough. Each key is counted
// afresh: with 7 bytes the folder fails but `a` alone passes, and with 3 both fail.
it("reads up to its limits and no further", async () => {
  await writeFile(path.join(bin(), "a"), "1234");
  await writeFile(path.join(bin(), "b"), "5678");
  const states = async (maxEntries: number, maxBytes: number) =>
    (
      await readCheckInputs(copy, ["node_modules/.bin", "node_modules/.bin/a"], {
        maxEntries,
        maxBytes,
      })
    )
      .map(({ state }) => state)
      .join();
  expect(await states(2, 8)).toBe("folder,file");
  expect(await states(1, 8)).toBe("too_large,file");
  expect(await states(2, 7)).toBe("too_large,file");
  expect(await states(2, 3)).toBe("too_large,too_large");
});

// The deadline has passed before the first read, yet no key is dropped and the costliest still
// comes last.
it("gives every key a state when the time is over", async () => {
  const { inputs } = await captureCheckInputs(copy, [["./run"]], {
    deadline: performance.now(),
    extraKeys: ["x"],
  });
  expect(new Set(inputs.map(({ state }) => state))).toEqual(new Set(["unread"]));
  expect(inputs.at(-1)?.at).toBe("node_modules/.bin");
  expect(inputs.map(({ at }) => at)).toEqual(expect.arrayContaining(["run", "x", "../.npmrc"]));
});

// The prefix goes only before a drive letter or a share. A volume name keeps it, because the rest
// would not be a full path.
it.each([
  ["\\\\?\\C:\\tools\\run", "C:\\tools\\run"],
  ["\\??\\C:\\tools\\run", "C:\\tools\\run"],
  ["\\\\?\\unc\\srv\\share\\run", "\\\\srv\\share\\run"],
  ["\\\\?\\Volume{1}\\run", "\\\\?\\Volume{1}\\run"],
  ["../run", "../run"],
])("writes the link target %s as %s", (target, normalized) => {
  expect(normalizeLinkTarget(target)).toBe(normalized);
});
