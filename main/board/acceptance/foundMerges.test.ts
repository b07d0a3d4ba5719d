/*
 * Tests that noting a merge keeps those already in the file, even if the start found none.
 */
import { symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeTestFolder } from "../../repository/testing/testRepository.js";
import { foundMergeTime, isFoundMerge, keepFoundMerges, noteFoundMerge } from "./foundMerges.js";

test("merges stay noted also if their file couldn't be read at a start", async () => {
  const { path: folder, remove } = makeTestFolder();
  onTestFinished(remove);
  const held = path.join(folder, "held.json");
  // The link leads nowhere until `held.json` is written, so the first read finds no merges.
  symlinkSync(held, path.join(folder, "found-merges.json"));
  await keepFoundMerges(folder);
  expect(isFoundMerge("earlier")).toBe(false);
  writeFileSync(held, JSON.stringify({ merges: ["earlier"] }));
  await noteFoundMerge("new");
  // This empties the memory and reads the file again, so the expectations below show what was
  // written.
  await keepFoundMerges(folder);
  expect(["earlier", "new", "other"].map(isFoundMerge)).toEqual([true, true, false]);
  const times = ["earlier", "new"].map(foundMergeTime);
  expect(times).toEqual([undefined, expect.stringMatching(/^20/)]);
});
