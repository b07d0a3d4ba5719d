/*
 * Checks that an append leaves only whole lines in a log, and that several warnings become one
 * text.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { appendDurableLine, joinWarnings, withLandedWarning } from "./durableWrites.js";

it("appends whole lines only", async () => {
  const log = join(await makeFolder(), "log");
  await appendDurableLine(log, "one", 0);
  await appendDurableLine(log, "two\n", 4);
  expect(await readFile(log, "utf8")).toBe("one\ntwo\n");
  // "half" has the expected 4 bytes, so only the missing line end can cause the refusal.
  await writeFile(log, "half");
  await expect(appendDurableLine(log, "three", 4)).rejects.toThrow(
    "the last record was never finished",
  );
  expect(await readFile(log, "utf8")).toBe("half");
});

it("joins warnings about one landed write", () => {
  const result = { id: 1 };
  // Empty and undefined warnings count as none, so the very same object comes back.
  expect(withLandedWarning(result, "", undefined)).toBe(result);
  expect(withLandedWarning({ warning: "Saved, but A" }, "Saved, but B", "C")).toEqual({
    warning: "Saved, but A Also, B C",
  });
  expect(joinWarnings()).toBeUndefined();
});
