/*
 * Runs the search against real files in a folder made before each test, which is also made the
 * current folder, so a relative entry of PATH would find a program if it were followed.
 * Environment and platform are passed in, so the Windows rules can be checked on other systems.
 * The last test goes through the PATH of this process and starts the program found.
 */
import { chmod, mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { findProgram } from "./findProgram.js";
import { runProgram } from "./processes.js";
import { makeFolder } from "./testing/folders.js";

let folder: string;
const here = process.cwd();
beforeEach(async () => {
  folder = await makeFolder();
  await mkdir(path.join(folder, "bin"));
  // "bin/text" lacks the execute bit, so "text" must give null although the file exists.
  for (const file of ["agent", "bin/agent", "bin/other", "bin/text"]) {
    await writeFile(path.join(folder, file), `#!/bin/sh\necho '${file}' "$0"\n`);
    await chmod(path.join(folder, file), file === "bin/text" ? 0o644 : 0o755);
  }
  process.chdir(folder);
});
afterEach(() => {
  process.chdir(here);
  vi.unstubAllEnvs();
});

it.each([
  ["agent", "BIN", "bin/agent"],
  ["agent", ":.:BIN", "bin/agent"],
  ["agent", ":.:bin", null],
  ["./agent", "BIN", null],
  ["bin/other", "BIN", null],
  ["text", "BIN", null],
  ["", "BIN", null],
])("finds %j on %j as %j", (name, search, found) => {
  // ":.:BIN" yields "", "." and the full path of bin; the first two are dropped.
  const PATH = search.replace("BIN", `${folder}/bin`);
  const expected = found && path.join(folder, found);
  expect(findProgram(name, { environment: { PATH }, platform: "linux" })).toBe(expected);
});

it("reads PATH as Windows does", async () => {
  // On other systems a backslash is an ordinary character, so these are files in the current
  // folder.
  for (const file of ["C:\\a;b\\npm.cmd", "C:\\c\\npm.exe", "rel\\npm.exe"])
    await writeFile(file, "");
  // The value splits into rel, an empty entry, "C:\a;b" in quotes, C:\c and an empty entry; two
  // full folders remain.
  const find = (endings?: string[]) =>
    findProgram("npm", {
      environment: { Path: 'rel;;"C:\\a;b";C:\\c;' },
      platform: "win32",
      endings,
    });
  expect(find()).toBe("C:\\c\\npm.exe");
  // Folders come before endings: npm.cmd in the first folder wins, although .exe is listed first
  // and C:\c has one.
  expect(find([".exe", ".cmd"])).toBe("C:\\a;b\\npm.cmd");
});

it.runIf(process.platform !== "win32")("starts nothing that lies in the work folder", async () => {
  const run = async (PATH: string) => {
    vi.stubEnv("PATH", PATH);
    return await runProgram("agent", [], { folder });
  };
  expect((await run(":.:/bin")).end).toMatchObject({ kind: "not-started", code: "ENOENT" });
  expect((await run(`:${folder}/bin:/bin`)).stdout.text).toBe(`bin/agent ${folder}/bin/agent\n`);
});
