/*
 * Checks loading and saving of the continuity canon against files in a fresh board for each test.
 * The cases cover partly invalid content, files that can't be used at all, overlapping saves and
 * saves that must fail. Warnings are part of the expected behaviour, so `console.warn` is silenced
 * and its calls are compared.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { ContinuityCanon } from "../../common/board/canon.js";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import {
  continuityCanonPath,
  loadContinuityCanon,
  saveContinuityCanon,
} from "./continuityCanon.js";

/**
 * `changes` is typed loosely so that tests can put in values that a valid canon wouldn't allow,
 * such as an unknown origin.
 */
const canon = (projectId: string, changes: object = {}): ContinuityCanon => ({
  version: 1,
  projectId,
  updatedAt: "2026-03-02T09:00:00.000Z",
  decisions: [],
  droppedDecisionCount: 0,
  currentState: [],
  openThreads: [],
  ...changes,
});
const decision = (id: string, changes: object = {}) => ({
  id,
  decisionText: "Keep it small",
  alternatives: [],
  decidedAt: "2026-03-02T09:00:00.000Z",
  origin: "choose" as const,
  ...changes,
});
const file = (...canons: ContinuityCanon[]) => ({
  version: 1 as const,
  canons: Object.fromEntries(canons.map((one) => [one.projectId, one])),
});

let board: string;
const warnings = vi.spyOn(console, "warn").mockImplementation(() => {});
beforeEach(async () => {
  board = await makeBoard();
  // Forgets the calls of the previous test but keeps the silent implementation.
  warnings.mockClear();
});

async function writeCanonFile(text: string): Promise<void> {
  await mkdir(path.dirname(continuityCanonPath(board)), { recursive: true });
  await writeFile(continuityCanonPath(board), text);
}

test("invalid entries are named and left out, the others stay unchanged", async () => {
  // A board without the file is normal, so it gives null without a warning, unlike a damaged file.
  expect(await loadContinuityCanon(board)).toBeNull();
  expect(warnings).not.toHaveBeenCalled();

  // The unknown `note` must survive loading, so that data from a later version isn't lost.
  const kept = decision("d-1", { note: "from a later version" });
  const stored = file(
    canon("p-1", {
      droppedDecisionCount: 3.7,
      decisions: [decision("d-0", { origin: "guess" }), kept],
    }),
    canon("p-2", { updatedAt: "" }),
  );
  await writeCanonFile(JSON.stringify(stored));
  expect(await loadContinuityCanon(board)).toEqual(
    file(canon("p-1", { droppedDecisionCount: 3, decisions: [kept] })),
  );
  // Two entries are counted: one decision, named by its stored position 0, and the whole of p-2.
  // The count 3.7 isn't among them, because it is cut to 3 and its canon stays.
  expect(warnings.mock.calls).toEqual([
    [
      `[continuity-canon] sidecar (${continuityCanonPath(board)}) dropped 2 invalid entries: canons[p-1].decisions[0], canons[p-2]`,
    ],
  ]);
});

test.each([
  ['{"version":2,"canons":{}}', "has unsupported shape/version"],
  ["[]", "has unsupported shape/version"],
  ["{ torn", "corrupt JSON"],
])("%s is ignored, and set aside by the next save", async (text, problem) => {
  await writeCanonFile(text);
  expect(await loadContinuityCanon(board)).toBeNull();
  expect(warnings.mock.calls).toEqual([[expect.stringContaining(problem)]]);
  expect(await saveContinuityCanon(board, file(canon("p-1")))).toEqual({ ok: true });
  expect(await loadContinuityCanon(board)).toEqual(file(canon("p-1")));
  // The old text must still be there in full after the new file took its place.
  expect(await readFile(`${continuityCanonPath(board)}.unreadable`, "utf8")).toBe(text);
});

test("saves at one time keep each other's projects, and those that the page has forgotten", async () => {
  await saveContinuityCanon(board, file(canon("old")));
  const projects = ["p-1", "p-2", "p-3"];
  // Each save writes the stored canons back together with its own, so saves that overlapped
  // without waiting for each other could lose a project.
  await Promise.all(projects.map((id) => saveContinuityCanon(board, file(canon(id)))));
  // The newer canon replaces the stored one of the same project, while the other three stay.
  const newer = canon("old", { decisions: [decision("d-1")] });
  await saveContinuityCanon(board, file(newer));
  expect(await loadContinuityCanon(board)).toEqual(file(newer, ...projects.map((id) => canon(id))));
});

test("nothing is written without a board, and a failed save leaves nothing behind", async () => {
  const folder = await makeFolder();
  // The bad inputs are a relative path, a folder that is no board, and a document without canons.
  for (const [where, document, reason] of [
    ["board", file(), "boardFolderPath must be an absolute path"],
    [folder, file(), expect.stringContaining("isn't a board")],
    [board, { version: 1 }, expect.stringContaining("Nothing was changed.")],
  ]) {
    expect(await saveContinuityCanon(where, document)).toEqual({ ok: false, reason });
  }
  expect(await readdir(folder)).toEqual([]);

  // A folder in the file's place makes the save fail. The single entry left afterwards shows that
  // no temporary file remains beside it.
  await mkdir(continuityCanonPath(board), { recursive: true });
  expect(await saveContinuityCanon(board, file())).toMatchObject({ ok: false });
  expect(await readdir(path.dirname(continuityCanonPath(board)))).toHaveLength(1);
});
