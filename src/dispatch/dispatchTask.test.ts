import { expect, test, vi } from "vitest";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { newProjectRecord } from "../project/newProject.js";
import { projectsStore } from "../project/projectsStore.js";
import { type DispatchBridge, dispatchTask } from "./dispatchTask.js";

test("sends a project's decisions and notes with each of its tasks", async () => {
  const { boardFolderPath, dispatch } = await makeActBoard();
  const asked = { ask: "Sort the list", workflow: "build", taskId: TASK, boardFolderPath } as const;
  const project = newProjectRecord(asked, "1");
  const { appendCanonDecision, appendChat } = projectsStore.getState();
  projectsStore.setState({ byId: { [project.id]: project } });
  appendCanonDecision(project.id, { decisionText: "Keep the table", alternatives: [] });
  appendChat(project.id, { id: "m-2", role: "operator", label: "You", body: "Downwards." });
  const earlier = "TASK-0050";
  await dispatch("codex", { taskId: earlier, note: `Project ${project.id}: Sort the list` });
  await dispatch("codex", { taskId: "TASK-0051", note: "Project p-9: Something else" });

  const dispatchPacket = vi.fn<DispatchBridge["dispatchPacket"]>();
  const bridge: DispatchBridge = {
    readOpsSnapshot,
    inspectRepository: async ({ path }) => ({ state: "ok", path }),
    dispatchPacket,
  };
  for (const taskId of [TASK, earlier, "TASK-0051"]) {
    await dispatchTask(bridge, { boardFolderPath, filePath: "/p", taskId, agent: "Codex" });
  }
  const whole = {
    note: expect.stringMatching(/Sort the list[\s\S]*Downwards\./),
    continuityCanon: { decisionCount: 1 },
  };
  expect(dispatchPacket.mock.calls).toMatchObject([[whole], [whole], [{ taskId: "TASK-0051" }]]);
  expect(dispatchPacket.mock.calls[2]?.[0]).not.toHaveProperty("note");
});
