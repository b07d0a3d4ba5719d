import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { gitFoldersOf } from "./folders.js";

it("isn't blocked by a named pipe in place of a copy's .git file", async () => {
  const copy = await makeFolder("ostrand-copy-");
  await writeFile(join(copy, ".git"), `gitdir: ../records${"\n".repeat(65_000)}x\n`);
  const spent = measureProcessorTime();
  const { own } = await gitFoldersOf(copy);
  expect(spent()).toBeLessThan(1000);
  expect(own.endsWith("\nx")).toBe(true);
});
