/*
 * Checks that a file is replaced only if it still holds the bytes that the caller read.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "../board/testing/boards.js";
import { replaceUnlessChanged } from "./replaceUnlessChanged.js";

it("lets a hand edit win that landed after the file was read", async () => {
  const folder = await makeFolder();
  const file = path.join(folder, "guard.json");
  await writeFile(file, "by hand");
  expect(await replaceUnlessChanged(file, Buffer.from("as read"), "mine")).toBe(false);
  // Undefined claims that there was no file, so an existing one must stay.
  expect(await replaceUnlessChanged(file, undefined, "mine")).toBe(false);
  expect(await readFile(file, "utf8")).toBe("by hand");
  expect(await replaceUnlessChanged(file, Buffer.from("by hand"), "mine")).toBe(true);
  // The refused attempts left no temporary file behind.
  expect(await readdir(folder)).toEqual(["guard.json"]);
});
