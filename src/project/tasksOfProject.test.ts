/*
 * Checks how tasks are collected from a project and its agents, and how a project is matched to
 * the open board, including one restored from the former way of storing a replaced board.
 */
import { expect, test } from "vitest";
import { restoreProject } from "./restoreProject.js";
import { isOfBoard, otherBoardText, tasksOfProject } from "./tasksOfProject.js";

test("lists the task a project was made for and those of its agents, each once", () => {
  const crewStatus = [
    { id: "codex", status: "sent", taskId: "task-0001" },
    { id: "claude", status: "sent", taskId: "TASK-0002" },
    { id: "kimi", status: "ready-to-brief" },
  ] as const;
  // "task-0001" equals the project's own task once in upper case, and the lane without a task adds
  // nothing.
  expect(tasksOfProject({ taskId: "TASK-0001", crewStatus })).toEqual(["TASK-0001", "TASK-0002"]);
});

test.each([
  [undefined, "/work/board", true],
  ["/work/board/", "/work/board", true],
  ["/other/board", "/work/board", false],
  ["/work/board", null, false],
])("a project of %s belongs to %s: %s", (boardFolderPath, open, counts) => {
  // The spread leaves the path out entirely when it is undefined.
  expect(isOfBoard({ ...(boardFolderPath && { boardFolderPath }) }, open)).toBe(counts);
});

test("a project whose board was replaced belongs to none, also as earlier versions stored it", () => {
  const stored = { id: "p-1", title: "Shop", chat: [], boardFolderPath: "formerly /work/board" };
  const project = restoreProject(stored) ?? expect.fail("The project is lost.");
  // Restoring twice, with JSON between, must change nothing more.
  expect(restoreProject(JSON.parse(JSON.stringify(project)))).toEqual(project);
  expect(isOfBoard(project, "/work/board")).toBe(false);
  expect(otherBoardText(project)).toBe(
    "This task is on another board, which is no longer in /work/board.",
  );
});
