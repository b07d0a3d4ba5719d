/*
 * Checks that boards are collected from two kinds of stored values, the folder of the open board
 * and the JSON of a project, and that a deleted folder drops out of the result.
 */
import { rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { BOARD_FOLDER_STORAGE_KEY, PROJECTS_KEY } from "../../common/shell/pageValues.js";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { boardsOfProfile } from "./boardsOfProfile.js";
import { openPageValues } from "./pageValues.js";

test("the page knows the board that is open, and those of projects", async () => {
  const pageValues = openPageValues(await makeFolder());
  const [open, left] = [await makeBoard(), await makeBoard()];
  const project = { id: "p-1", title: "Sort", chat: [], boardFolderPath: left };
  await pageValues.save({ key: BOARD_FOLDER_STORAGE_KEY, text: open });
  await pageValues.save({ key: `${PROJECTS_KEY}/p-1`, text: JSON.stringify(project) });
  // `toEqual` compares the order too, so the open board, which was saved first, must come first.
  expect(await boardsOfProfile(pageValues)).toEqual([open, left]);
  // Another one may take its place.
  await rm(left, { recursive: true });
  expect(await boardsOfProfile(pageValues)).toEqual([open]);
});
