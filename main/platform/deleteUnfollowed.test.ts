/*
 * Checks with real folders that deletion refuses a path through a link, and that the working
 * folder, which it changes on the way, is no obstacle. That folder belongs to the whole process,
 * so both tests care about restoring it.
 */
import { existsSync, mkdirSync, rmdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { deleteUnfollowed } from "./deleteUnfollowed.js";
import { makeFolder } from "./testing/folders.js";

it("deletes a file in its own folder, and none to which a link in place of that leads", async () => {
  const here = process.cwd();
  const folder = await makeFolder();
  const file = path.join(folder, "own", "file");
  mkdirSync(path.dirname(file));
  writeFileSync(file, "");
  symlinkSync(path.dirname(file), path.join(folder, "link"), "junction");
  expect(deleteUnfollowed(path.join(folder, "link", "file"))).toBe(false);
  expect(existsSync(file)).toBe(true);
  expect(deleteUnfollowed(file)).toBe(true);
  expect(existsSync(file)).toBe(false);
  // The file is already gone, which counts as success.
  expect(deleteUnfollowed(file)).toBe(true);
  expect(process.cwd()).toBe(here);
});

it("deletes also when the folder in which the application was started is gone", async () => {
  const here = process.cwd();
  onTestFinished(() => process.chdir(here));
  const folder = await makeFolder();
  const file = path.join(folder, "file");
  writeFileSync(file, "");
  mkdirSync(path.join(folder, "gone"));
  // Once this folder is removed, the process can't return to it, so the deletion has to end in
  // another existing folder.
  process.chdir(path.join(folder, "gone"));
  rmdirSync(path.join(folder, "gone"));
  expect(deleteUnfollowed(file)).toBe(true);
  expect(existsSync(file)).toBe(false);
});
