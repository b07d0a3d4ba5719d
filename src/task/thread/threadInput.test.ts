import { beforeEach, expect, test, vi } from "vitest";
import { projectsStore } from "../../project/projectsStore.js";
import { submitThreadMessage, updateTaskSource } from "./threadInput.js";

const said = (projectId: string) =>
  projectsStore
    .getState()
    .get(projectId)
    ?.chat.slice(1)
    .map(({ label, body, pill }) => [label.split(" · ")[0], pill?.text ?? body.split("\n")[0]]);

beforeEach(() => {
  vi.stubGlobal("tavrin", { missionAppendEvent: async () => ({ ok: true }) });
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
});

test("changes the source for an attachment alone, without a message from the operator", async () => {
  const { create, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build" });
  await submitThreadMessage(id, "", { folder: "/work/shop", files: [] });
  expect(said(id)).toEqual([["Ostrand", "Task target set"]]);
  expect(get(id)?.source).toMatchObject({ kind: "folder", target: "/work/shop" });
  expect(get(id)?.canon?.currentState[0]?.detail).toBe("folder /work/shop");
  await updateTaskSource(id, undefined);
  expect(get(id)?.source).toBeUndefined();
  expect(said(id)?.at(-1)).toEqual(["Ostrand", "Task source cleared"]);
});

test("keeps a message that the board's log refuses, and says so in the thread", async () => {
  const { id } = projectsStore.getState().create({ ask: "Sort", workflow: "build" });
  vi.stubGlobal("tavrin", {
    missionAppendEvent: () => Promise.reject(new Error("The board folder is missing.")),
  });
  await submitThreadMessage(id, "Downwards.");
  expect(said(id)).toEqual([
    ["You", "Downwards."],
    ["Ostrand", expect.stringMatching(/^On the task record\./)],
    ["Task log", "Project history needs attention"],
  ]);
});
