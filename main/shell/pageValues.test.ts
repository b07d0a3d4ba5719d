/*
 * Tests the store of page values on real files in folders made for each test. Hooks around the
 * file effects count renames or make writes fail, while the rest of the work reaches the disk.
 * Most checks compare three things: the answer to `save`, what `load` returns from memory, and the
 * content of the files. Opening a second store on the same folder shows what a restart would find.
 */
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { realFileEffects } from "../platform/fileEffects.js";
import { fileError, withFileHook } from "../platform/testing/fileHook.js";
import { makeFolder } from "../platform/testing/folders.js";
import { openPageValues } from "./pageValues.js";

const PROJECT = "corvane.projects.v1/p-1";
/**
 * The id has to match the one in the file name, otherwise loading skips the file.
 */
const project = (title: string) => JSON.stringify({ id: "p-1", title, chat: [] });

test("each project has its own file, which only the operator can read", async () => {
  const folder = join(await makeFolder(), "page");
  const page = openPageValues(folder);
  const changes = [
    { key: "corvane-theme", text: "dark" },
    { key: PROJECT, text: project("Tea") },
    // This id would lead to another folder.
    { key: "corvane.projects.v1/../../p", text: "{}" },
  ];
  for (const change of changes) expect(await page.save(change)).toEqual({ ok: true });
  const file = join(folder, "projects", "p-1.json");
  expect(await readFile(file, "utf8")).toBe(project("Tea"));
  expect((await readdir(folder)).sort()).toEqual(["projects", "settings.json"]);
  const modes = await Promise.all([folder, join(folder, "projects"), file].map((at) => stat(at)));
  // The mask removes the bits for the file type and leaves the permissions.
  expect(modes.map(({ mode }) => mode & 0o777)).toEqual([0o700, 0o700, 0o600]);

  // Null deletes the value. The settings file is then written again with the values that remain in
  // it.
  await page.save({ key: "corvane-theme", text: null });
  const { values } = await openPageValues(folder).load();
  // A new store reads the settings before the projects, so the odd key, which is kept with the
  // settings, comes first. That is the reverse of the order of saving.
  expect(values).toEqual(
    changes
      .slice(1)
      .map(({ key, text }) => [key, text])
      .reverse(),
  );
});

test("a new page gets what the old one sent last, and a burst of changes ends in the newest", async () => {
  const folder = await makeFolder();
  const renamed: string[] = [];
  const slow = withFileHook(({ name, file }) => {
    if (name === "rename") renamed.push(file);
  }, realFileEffects);
  const page = openPageValues(folder, slow);
  await page.load();
  const titles = ["1", "2", "3", "4", "5"];
  // Not awaited on purpose. The saves and the following `load` wait for the same finished read, so
  // all five titles have been set in memory, in order, before `load` looks.
  const saves = titles.map((title) => page.save({ key: PROJECT, text: project(title) }));
  const { values, unsaved } = await page.load();
  expect([values, unsaved]).toEqual([[[PROJECT, project("5")]], [PROJECT]]);
  await page.saved();
  expect(await readFile(join(folder, "projects", "p-1.json"), "utf8")).toBe(project("5"));
  // A write takes the newest text, and the saves queued behind it find nothing left to do, so five
  // saves need fewer than five renames.
  expect(renamed.length).toBeLessThan(titles.length);
  expect(await Promise.all(saves)).toEqual(titles.map(() => ({ ok: true })));
});

test("a full disk is told, keeps the old file, and gets the change when there is room", async () => {
  const folder = await makeFolder();
  let isFull = false;
  const disk = withFileHook(({ name }) => {
    if (isFull && name === "handle.write") throw fileError("ENOSPC");
  }, realFileEffects);
  const page = openPageValues(folder, disk);
  await page.save({ key: PROJECT, text: project("Tea") });
  isFull = true;
  const answer = await page.save({ key: PROJECT, text: project("Coffee") });
  expect(answer).toEqual({ ok: false, reason: "the disk is full" });
  const file = join(folder, "projects", "p-1.json");
  expect(await readFile(file, "utf8")).toBe(project("Tea"));
  // Memory already holds "Coffee" while the file still says "Tea", so the key is reported as
  // unsaved.
  expect((await page.load()).unsaved).toEqual([PROJECT]);
  isFull = false;
  // No new change is needed: the failed write marked the file as outdated again, and `saved` tries
  // it once more.
  await page.saved();
  expect(await readFile(file, "utf8")).toBe(project("Coffee"));
});

test("a damaged file is kept under another name, and all others open", async () => {
  const folder = await makeFolder();
  const projects = join(folder, "projects");
  await mkdir(projects);
  await writeFile(join(folder, "settings.json"), "[]");
  await writeFile(join(projects, "p-1.json"), project("Tea"));
  await writeFile(join(projects, "p-2.json"), '{"id":');
  // A folder with the name of a project file makes the reading itself fail, whereas the files
  // around it fail on their content.
  await mkdir(join(projects, "p-3.json"));
  await writeFile(join(projects, "p-4.json"), "{}");
  // Readable, but it contains the id "p-1", so it is skipped without being reported as unreadable.
  await writeFile(join(projects, "p-1-copy.json"), project("Tea"));
  const page = openPageValues(folder);
  const { values, unreadable } = await page.load();
  expect(values).toEqual([[PROJECT, project("Tea")]]);
  expect(unreadable.map(({ holds }) => holds)).toEqual([
    "settings",
    "project",
    "project",
    "project",
  ]);
  expect(await readFile(unreadable[1]?.path ?? "", "utf8")).toBe('{"id":');
  const anew = project("Coffee").replace("p-1", "p-2");
  await page.save({ key: "corvane.projects.v1/p-2", text: anew });
  // The damaged file was renamed, so the new project "p-2" could take the old name without
  // overwriting it.
  expect(await readFile(unreadable[1]?.path ?? "", "utf8")).toBe('{"id":');
  // The names of the files set aside no longer end in ".json", so the next start passes over them.
  expect((await openPageValues(folder).load()).unreadable).toEqual([]);
});
