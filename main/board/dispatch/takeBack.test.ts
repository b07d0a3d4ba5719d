/*
 * Covers what stays on disk, and which error comes out, when a start fails before it is on the
 * record. The files are real, while hooked effects make chosen deletions and renames fail.
 * takeBackUnlanded always rejects: with the caller's own error if both files were dealt with,
 * otherwise with a longer one that names what went wrong. The last test covers the search for a
 * dispatch in the record.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { fileError } from "../../platform/testing/fileHook.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { realEffects } from "../../record/effects.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import { findDispatchOnRecord, takeBackUnlanded } from "./takeBack.js";

/** A clock with which waiting takes no time. */
function fastEffects() {
  let now = 0;
  return {
    ...realEffects,
    now: () => now,
    elapsed: () => now,
    pause: async (ms: number) => {
      // Time moves only here. At 25 ms a pause, 80 pauses use up the retry budget of 2000 ms
      // without any real waiting.
      now += ms;
    },
  };
}

async function unlandedStart(earlier?: string) {
  const folder = await makeFolder();
  // The instruction file's name holds U+202E, which reverses how the text after it is displayed.
  // Messages must show U+FFFD in its place.
  const start = {
    boardFolderPath: folder,
    instructionPath: path.join(folder, "new\u202e.md"),
    handoffPath: path.join(folder, "FOR-CODEX-NOW.md"),
    earlierHandoff: earlier === undefined ? undefined : Buffer.from(earlier),
  };
  // Both files hold the new brief, so the old words can come back only from earlierHandoff.
  await writeFile(start.instructionPath, "the new brief");
  await writeFile(start.handoffPath, "the new brief");
  return { folder, start };
}

const refused = new Error("The record refused.");

test("a start that wasn't recorded leaves no file of its own", async () => {
  const { folder, start } = await unlandedStart("the old brief");
  // The very same error object is expected, because there is nothing to add to it.
  await expect(takeBackUnlanded(start, refused)).rejects.toBe(refused);
  expect(await readdir(folder)).toEqual(["FOR-CODEX-NOW.md"]);
  expect(await readFile(start.handoffPath, "utf8")).toBe("the old brief");

  const first = await unlandedStart();
  await expect(takeBackUnlanded(first.start, refused)).rejects.toBe(refused);
  expect(await readdir(first.folder)).toEqual([]);
});

test("a file that another program holds is set aside or named", async () => {
  const held = await unlandedStart("the old brief");
  // Renaming still works, so the instruction file gets an ending that agents are never given. That
  // counts as withdrawn, and the error stays as it was.
  const noDelete = hookedEffects(({ name, file }) => {
    if (name === "unlink" && file.endsWith(".md")) throw fileError("EBUSY");
  }, fastEffects());
  await expect(takeBackUnlanded(held.start, refused, noDelete)).rejects.toBe(refused);
  expect(await readdir(held.folder)).toEqual(["FOR-CODEX-NOW.md", "new\u202e.md.not-started"]);

  const stuck = await unlandedStart("the old brief");
  const nothing = hookedEffects(({ name }) => {
    if (name === "unlink" || name === "rename") throw fileError("EPERM");
  }, fastEffects());
  await expect(takeBackUnlanded(stuck.start, refused, nothing)).rejects.toThrow(
    "The record refused. This start was not recorded, but its task instructions couldn't be removed (new\ufffd.md: EPERM), so an agent could still be given them. Delete that file before you start this task again. This start was not recorded, but the fallback task instructions that hold it couldn't be removed (FOR-CODEX-NOW.md: EPERM)",
  );

  const lost = await unlandedStart("the old brief");
  // Blocks putting the old text back, while deleting still works. The new brief must not stay, so
  // the file goes although its earlier words are lost.
  const noReplace = hookedEffects(({ name, file }) => {
    if (name === "rename" && file.endsWith("NOW.md")) throw fileError("EBUSY");
  }, fastEffects());
  await expect(takeBackUnlanded(lost.start, refused, noReplace)).rejects.toThrow(
    "The earlier fallback task instructions (FOR-CODEX-NOW.md) couldn't be put back as they were (EBUSY), so the file was removed (or renamed with .not-started) instead, and its earlier words are gone.",
  );
  expect(await readdir(lost.folder)).toEqual([]);
});

test("only a whole dispatch line says that a start was recorded", async () => {
  const folder = await makeFolder();
  const log = path.join(folder, "events.jsonl");
  const line = '{"id":"d-1","type":"dispatch"}';
  expect(await findDispatchOnRecord(log, "d-1")).toBe("absent");
  // Two near misses: a whole line with the right id but another type, and a dispatch line without
  // its closing brace, as a write that broke off would leave it.
  await writeFile(log, `{"id":"d-1","type":"verify"}\n${line.slice(0, -1)}`);
  expect(await findDispatchOnRecord(log, "d-1")).toBe("absent");
  // A line that is valid JSON but no object must not stop the search.
  await writeFile(log, `[1]\n${line}\n`);
  expect(await findDispatchOnRecord(log, "d-1")).toBe("landed");
  // Only a missing file means absent. After any other read error the dispatch may still be on the
  // record, so the code is handed back instead.
  expect(await findDispatchOnRecord(folder, "d-1")).toEqual({ unknown: "EISDIR" });
});
