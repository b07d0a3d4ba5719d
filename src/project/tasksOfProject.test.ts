import { expect, test } from "vitest";
import { isOfBoard, tasksOfProject } from "./tasksOfProject.js";

test("lists the task a project was made for and those of its agents, each once", () => {
  const crewStatus = [
    { id: "codex", status: "sent", taskId: "task-0001" },
    { id: "claude", status: "sent", taskId: "TASK-0002" },
    { id: "kimi", status: "ready-to-brief" },
  ] as const;
  expect(tasksOfProject({ taskId: "TASK-0001", crewStatus })).toEqual(["TASK-0001", "TASK-0002"]);
});

test.each([
  [undefined, "/work/board", true],
  ["/work/board/", "/work/board", true],
  ["/other/board", "/work/board", false],
  ["/work/board", null, false],
])("a project of %s belongs to %s: %s", (boardFolderPath, open, counts) => {
  expect(isOfBoard({ ...(boardFolderPath && { boardFolderPath }) }, open)).toBe(counts);
});
