/*
 * Checks how a `.git` file's text becomes a git folder: once through a real file on disk, once by
 * resolving written paths under Windows rules on any system.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { gitFoldersOf, placeNamedIn } from "./folders.js";

it("isn't blocked by a named pipe in place of a copy's .git file", async () => {
  const copy = await makeFolder("ostrand-copy-");
  // The 65,020 bytes stay just under the 64 KiB limit, so the pattern really runs over the long
  // row of line feeds.
  await writeFile(join(copy, ".git"), `gitdir: ../records${"\n".repeat(65_000)}x\n`);
  const spent = measureProcessorTime();
  const { own } = await gitFoldersOf(copy);
  expect(spent()).toBeLessThan(1000);
  expect(own.endsWith("\nx")).toBe(true);
});

it("on Windows, follows no repository's files to another computer", () => {
  const follow = (written: string, folder = "C:\\shop") => placeNamedIn(folder, written, "win32");
  expect(follow("D:/store\n")).toBe("D:\\store");
  // A network path passes here because the folder itself lies on `nas`.
  expect(follow("../store", "\\\\nas\\code\\shop")).toBe("\\\\nas\\code\\store");
  for (const far of ["//evil/x", "\\\\?\\UNC\\evil\\x"]) {
    expect(() => follow(far)).toThrow("another computer");
  }
});
