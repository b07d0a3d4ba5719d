/*
 * Runs the stored values as on the desktop, with `createPageFiles` in the role of the main
 * process. Opening a second page with the same `files` acts as a restart: the module's memory is
 * new, but what was saved remains. A text in `files.problem` makes saving fail with that reason.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createPageFiles } from "../testing/pageFiles.js";

const PROJECT = "corvane.projects.v1/p-1";
const FIRST = '{"id":"p-1","title":"Tea","chat":[]}';
const SECOND = '{"id":"p-2","title":"Coffee","chat":[]}';

/** Simulates a page that was just loaded. */
async function openPage(files: ReturnType<typeof createPageFiles>) {
  // The opened files, the waiting loaders and the retry timer are variables of the module, so
  // without a reset the second import would return the state of the first page.
  vi.resetModules();
  const values = await import("./storedValues.js");
  return { ...values, ...(await values.openStoredValues(files)) };
}

beforeEach(() => {
  localStorage.clear();
  localStorage.setItem("corvane-theme", "dark");
  // "p-3" is no valid project, so it must be missing from what is copied.
  const projects = { "p-1": JSON.parse(FIRST), "p-2": JSON.parse(SECOND), "p-3": {} };
  localStorage.setItem("corvane.projects.v1", JSON.stringify(projects));
});

test("copies the values of an earlier version from the browser's storage once", async () => {
  const files = createPageFiles();
  const before = { ...localStorage };
  const first = await openPage(files);
  expect(first.readStored("corvane-theme")).toBe("dark");
  expect(first.readStoredUnder("corvane.projects.v1")).toEqual([
    ["p-1", FIRST],
    ["p-2", SECOND],
  ]);
  first.writeStored("corvane-theme", null);
  expect({ ...localStorage }).toEqual(before);
  // The first start saved a mark that copying is finished. Without it, this start would find the
  // theme missing and bring "dark" back from the browser's storage.
  const second = await openPage(files);
  expect(second.readStored("corvane-theme")).toBeNull();
});

test("finishes copying after a full disk, without replacing newer values", async () => {
  const files = createPageFiles();
  files.problem = "the disk is full";
  // No save succeeds here, so the mark isn't written and the next start copies again, but only
  // keys that the files don't have.
  await openPage(files);
  files.problem = "";
  files.texts.set(PROJECT, '{"id":"p-1","title":"newer"}');
  const { readStored } = await openPage(files);
  expect(readStored(PROJECT)).toBe('{"id":"p-1","title":"newer"}');
  expect(readStored("corvane.projects.v1/p-2")).toBe(SECOND);
});

test("reports lost settings once, and doesn't restore older ones", async () => {
  const unreadable = [{ holds: "settings" as const, path: "/settings.json.unreadable-1" }];
  const files = createPageFiles({ unreadable });
  const { lostSettings, readStored, storageProblems } = await openPage(files);
  expect([lostSettings, readStored("corvane-theme")]).toEqual([true, null]);
  expect(storageProblems.getState().unreadable).toEqual(unreadable);
  // The first start wrote the mark although it copied nothing, so the same unreadable file no
  // longer counts as a new loss.
  expect((await openPage(files)).lostSettings).toBe(false);
});

test("reports values that can't be saved, and tries again with their newest text", async () => {
  vi.useFakeTimers();
  const files = createPageFiles();
  const { writeStored, storageProblems } = await openPage(files);
  const unsaved = () => [...storageProblems.getState().unsaved];
  files.problem = "the disk is full";
  writeStored(PROJECT, "1");
  await vi.advanceTimersByTimeAsync(6000);
  expect(unsaved()).toEqual([[PROJECT, "the disk is full"]]);
  writeStored(PROJECT, "2");
  files.problem = "";
  // Retries come 5 seconds after a failure, so 6 seconds include one. It reads the text at that
  // moment and therefore sends "2", not "1".
  await vi.advanceTimersByTimeAsync(6000);
  expect([unsaved(), files.texts.get(PROJECT)]).toEqual([[], "2"]);
  vi.useRealTimers();
});
