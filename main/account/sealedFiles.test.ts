/*
 * Checks when writeOwnFile may fall back from an atomic replacement to writing in place, using
 * real files and a rename that always fails.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { realFileEffects } from "../platform/fileEffects.js";
import { fileError, withFileHook } from "../platform/testing/fileHook.js";
import { makeFolder } from "../platform/testing/folders.js";
import { writeOwnFile } from "./sealedFiles.js";

/** Another program blocks every rename for the whole time. */
function heldFile(code: string) {
  // A simulated clock. Each pause moves it forward at once, so waiting for the file to be released
  // takes no real time.
  let now = 0;
  const pause = async (ms: number) => {
    now += ms;
  };
  const hook = ({ name }: { name: string }) => {
    if (name === "rename") throw fileError(code);
  };
  return withFileHook(hook, { ...realFileEffects, now: () => now, pause });
}

test("a file that another program keeps open is finally overwritten in place", async () => {
  const folder = await makeFolder();
  const file = join(folder, "operator-refresh.bin");
  await writeFile(file, "spent");
  await writeOwnFile(file, "new", heldFile("EBUSY"));
  expect(await readFile(file, "utf8")).toBe("new");
  // A full disk doesn't mean that the file is held, so the error is passed on and the content
  // stays.
  await expect(writeOwnFile(file, "newer", heldFile("ENOSPC"))).rejects.toThrow("ENOSPC");
  expect(await readFile(file, "utf8")).toBe("new");
  expect(await readdir(folder)).toEqual(["operator-refresh.bin"]);
});
