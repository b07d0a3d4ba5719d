/*
 * Runs the durable file writers against real temporary folders, with hooked effects that make
 * chosen file operations fail by name. The tests then read the disk back, because what must hold
 * is the state left there: whole content under the final name and no temporary sibling beside it.
 * The last test needs no disk and checks how warnings are merged.
 */
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import {
  appendDurableLine,
  createWholeFile,
  joinWarnings,
  withLandedWarning,
  writeFileAtomic,
} from "./durableWrites.js";
import { makeFolder } from "./testing/boards.js";
import { fileError, hookedEffects } from "./testing/fileHook.js";

it("replaces a file once another program lets go of it, and leaves no temporary file", async () => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  await writeFile(file, "old");
  // The hook refuses while the counter reads 3, 2 and 1, so the fourth rename goes through.
  // `beforeRename` runs inside the retried step, hence four calls.
  let refusals = 3;
  const held = hookedEffects(({ name }) => {
    if (name === "rename" && refusals-- > 0) throw fileError("EBUSY");
  });
  const beforeRename = vi.fn();
  await writeFileAtomic(file, "new", { effects: held, beforeRename, mode: 0o600 });
  expect(beforeRename).toHaveBeenCalledTimes(4);
  expect(await readFile(file, "utf8")).toBe("new");
  expect((await stat(file)).mode & 0o777).toBe(0o600);

  const refuse = () => {
    throw new Error("changed");
  };
  await expect(writeFileAtomic(file, "newer", { beforeRename: refuse })).rejects.toThrow("changed");
  await expect(writeFileAtomic(folder, "newer")).rejects.toThrow();
  expect(await readFile(file, "utf8")).toBe("new");
  expect(await readdir(folder)).toEqual(["file"]);
});

it.each([
  ["with hard links", false],
  ["without hard links", true],
])("creates a file once, %s", async (_, withoutLinks) => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  // With `link` refused, the exclusive open of the target picks the winner instead, so both
  // variants must leave exactly one `true`.
  const effects = hookedEffects(({ name }) => {
    if (withoutLinks && name === "link") throw fileError("EPERM");
  });
  const made = ["one", "two"].map((content) => createWholeFile(file, content, { effects }));
  const answers = await Promise.all(made);
  expect(answers.filter(Boolean)).toHaveLength(1);
  expect(await readFile(file, "utf8")).toBe(answers[0] ? "one" : "two");
  expect(await readdir(folder)).toEqual(["file"]);
});

it("removes what it could write only half, on a disk without hard links", async () => {
  const folder = await makeFolder();
  const file = join(folder, "file");
  const full = hookedEffects(({ name, file: target }) => {
    // Only the target's own sync fails. If the temporary's failed too, the write would end before
    // the direct creation whose clean-up is checked here.
    if (name === "link" || (name === "handle.sync" && target === file)) throw fileError("ENOSPC");
  });
  await expect(createWholeFile(file, "text", { effects: full })).rejects.toThrow("ENOSPC");
  expect(await readdir(folder)).toEqual([]);
});

it("appends whole lines only", async () => {
  const log = join(await makeFolder(), "log");
  await appendDurableLine(log, "one");
  await appendDurableLine(log, "two\n");
  expect(await readFile(log, "utf8")).toBe("one\ntwo\n");
  // The file now ends in "f" instead of a line feed, so the append is refused before a byte is
  // written.
  await writeFile(log, "half");
  await expect(appendDurableLine(log, "three")).rejects.toThrow(
    "the last record was never finished",
  );
  expect(await readFile(log, "utf8")).toBe("half");
});

it("joins warnings about one landed write", () => {
  const result = { id: 1 };
  // `toBe` demands the same object: with nothing to join, no copy is made.
  expect(withLandedWarning(result, "", undefined)).toBe(result);
  expect(withLandedWarning({ warning: "Saved, but A" }, "Saved, but B", "C")).toEqual({
    warning: "Saved, but A Also, B C",
  });
  expect(joinWarnings()).toBeUndefined();
});
