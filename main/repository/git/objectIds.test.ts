import { expect, onTestFinished, test } from "vitest";
import { makeTestFolder, makeTestRepository } from "../testing/testRepository.js";
import { objectIds } from "./objectIds.js";

test("objects are found among as many as a large first commit leaves outside of packs", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, head } = makeTestRepository(folder.path);
  // Git repeats each name that it can't find. To look for as many real ones would take seconds.
  const found = await objectIds(top, ["?".repeat(5 * 1024 * 1024), "HEAD"]);
  expect(found.ok && found.value.at(-1)).toBe(await head());
});
