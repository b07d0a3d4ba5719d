/*
 * Checks how a program's name is looked up through PATH, above all that a relative PATH entry
 * leading into the run's copy is reported and not used. The tests create real files in a temporary
 * folder, which is also the current folder while they run. The Windows rules are tested there as
 * well, through files whose names look like Windows paths.
 */
import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { cmdExtensions, findCheckProgram, relativePathEntry } from "./checkProgram.js";

let folder: string;
const here = process.cwd();
// Runs before the `beforeAll` of the groups below, whose relative file names depend on this
// current folder.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "programs-"));
  process.chdir(folder);
});
afterAll(async () => {
  // Left before it is removed, since Windows doesn't delete a process's current folder.
  process.chdir(here);
  await rm(folder, { recursive: true, force: true });
});

describe("on Windows", () => {
  // PATH is spelled `Path` here, so the lookup has to ignore letter case.
  const env = (PATH: string, PATHEXT = "") => ({ Path: PATH, PATHEXT });
  const find = (name: string, path: string, shell = false, extensions?: string) =>
    findCheckProgram(name, "C:\\copy", { env: env(path, extensions), platform: "win32", shell });
  const found = (path: string) => ({ kind: "found", path });

  // On other systems a backslash is an ordinary character, so these are files in the current
  // folder.
  beforeAll(async () => {
    const files = [
      "C:\\tools\\npm.exe",
      "C:\\tools\\npm.cmd",
      "C:\\copy\\npm.exe",
      "C:\\copy\\a.bat",
    ];
    // The last two exist so that "not-found" below proves they were passed over, not merely
    // absent.
    files.push(
      "C:\\copy\\npm.cmd",
      "C:\\x\\build",
      "C:\\shims\\npm.cmd",
      "C:tool.exe",
      "\\tool.exe",
    );
    files.push("C:\\a;b\\go.exe");
    for (const file of files) await writeFile(file, "");
  });

  // The answers are functions because this table is built before `beforeAll` has written the
  // files.
  it.each([
    ["PATH's order decides", () => find("npm", "C:\\tools;."), found("C:\\tools\\npm.exe")],
    [
      "a relative entry leads into the copy",
      () => find("npm", '".";C:\\tools'),
      { kind: "in-run-copy", entry: '"."', path: "C:\\copy\\npm.exe" },
    ],
    [
      "cmd.exe goes by PATHEXT",
      () => find("npm", "C:\\tools", true, ".CMD;.EXE;"),
      found("C:\\tools\\npm.cmd"),
    ],
    ["cmd.exe's own order", () => find("npm", "C:\\tools", true), found("C:\\tools\\npm.exe")],
    [
      "a script needs cmd.exe",
      () => find("npm", "C:\\shims"),
      { kind: "not-runnable", path: "C:\\shims\\npm.cmd", folder: false },
    ],
    ["a written extension counts", () => find("C:\\copy\\a.bat", ""), found("C:\\copy\\a.bat")],
    [
      "no bare name is started",
      () => find("C:\\x\\build", ""),
      { kind: "not-runnable", path: "C:\\x\\build", folder: false },
    ],
    ["nothing of this process's drive", () => find("C:tool", ""), { kind: "not-found" }],
    ["nothing of its root", () => find("\\tool", ""), { kind: "not-found" }],
    [
      "a quoted entry may hold a semicolon",
      () => find("go", '"C:\\a;b"'),
      found("C:\\a;b\\go.exe"),
    ],
  ])("%s", (_, answer, expected) => {
    expect(answer()).toEqual(expected);
  });

  it("reads PATHEXT as cmd.exe does", () => {
    // Lower case, no empty entry, and "exe" stays without a dot.
    expect(cmdExtensions({ PathExt: ".CMD;EXE;" })).toEqual([".cmd", "exe"]);
  });
});

describe("elsewhere", () => {
  const find = (name: string, PATH: string) =>
    findCheckProgram(name, join(folder, "copy"), { env: { PATH }, platform: "linux" });

  beforeAll(async () => {
    for (const place of ["copy/tools", "plain", "bin"]) await mkdir(place, { recursive: true });
    for (const file of ["copy/npm", "bin/npm"]) {
      await writeFile(file, "");
      await chmod(file, 0o755);
    }
    // Written without the executable bit, unlike the two above.
    await writeFile("plain/npm", "");
  });

  it("refuses a program that a relative entry of PATH finds in the copy", () => {
    // The empty entry between the colons means the current folder, which for a check is the copy.
    // The lookup passes over the plain file, stops at the copy's npm and never gets to `bin`,
    // where a usable one lies.
    expect(find("npm", `${folder}/plain::${folder}/bin`)).toEqual({
      kind: "in-run-copy",
      entry: "",
      path: `${folder}/copy/npm`,
    });
  });

  it("skips a file that isn't executable, and names it if there is no other", () => {
    const plain = `${folder}/plain/npm`;
    expect(find("npm", `${folder}/plain:${folder}/bin`)).toEqual({
      kind: "found",
      path: `${folder}/bin/npm`,
    });
    expect(find("npm", `${folder}/plain`)).toEqual({
      kind: "not-runnable",
      path: plain,
      folder: false,
    });
  });

  it("takes a name with a folder from the copy", () => {
    // PATH is empty, so the name alone leads to the file.
    expect(find("./npm", "")).toEqual({ kind: "found", path: `${folder}/copy/npm` });
    expect(find("./tools", "")).toMatchObject({ kind: "not-runnable", folder: true });
  });
});

// Null means that there is no relative entry. An empty entry counts as one on Linux, even when it
// is the whole PATH, but is skipped on Windows. `C:bin` is relative too, as it depends on the
// drive's current folder. Quotes are kept as written.
it.each([
  [undefined, "linux", null],
  ["", "linux", ""],
  ["/bin:", "linux", ""],
  ["/bin:bin", "linux", "bin"],
  ["C:\\a;;C:\\b", "win32", null],
  ["C:\\a;bin", "win32", "bin"],
  ['C:\\a;"."', "win32", '"."'],
  ["C:bin", "win32", "C:bin"],
] as const)("in PATH %j on %s the first relative entry is %j", (value, platform, entry) => {
  expect(relativePathEntry(value, platform)).toBe(entry);
});
