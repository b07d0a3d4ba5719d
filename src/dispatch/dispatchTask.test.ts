/*
 * Hands tasks over with a mocked bridge and checks what each dispatch carries and what it leaves
 * behind in the project's thread. Projects are put in the shared projectsStore first, because
 * dispatchTask takes the current project from there. Each hand-over goes through attemptStart,
 * which passes on the permit that dispatchTask needs. The results are then read from the recorded
 * dispatchPacket calls, from the project's chat and from the remembered repository.
 */
import { beforeEach, expect, test } from "vitest";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { readDefaultRepoPath, saveDefaultRepoPath } from "../lib/workSettings.js";
import { newProjectRecord } from "../project/newProject.js";
import { projectsStore } from "../project/projectsStore.js";
import { attemptStart } from "./attemptStart.js";
import { dispatchTask } from "./dispatchTask.js";
import { WORDS_MAX_CHARS } from "./launchWords.js";
import { startBridge } from "./testing/startBridge.js";

// The first test relies on this value at its end, where "/shop" must outlast a change of the
// default.
beforeEach(() => saveDefaultRepoPath("/shop"));

test("sends a project's decisions and notes with each of its tasks, and no copies of a task", async () => {
  const { boardFolderPath, dispatch } = await makeActBoard();
  const asked = { ask: "Sort the list", workflow: "build", taskId: TASK, boardFolderPath } as const;
  const project = newProjectRecord(asked, "1");
  const { appendCanonDecision, appendChat } = projectsStore.getState();
  // The project must be in the store before the appends below, since they find it by its id.
  projectsStore.setState({ byId: { [project.id]: project } });
  appendCanonDecision(project.id, { decisionText: "Keep the table", alternatives: [] });
  // Its origin marks it as copied from an acceptance. Two decisions are stored, but the canon that
  // is sent must count 1.
  const copied = { decisionText: "Push at once", origin: "acceptance", alternatives: [] } as const;
  appendCanonDecision(project.id, copied);
  appendChat(project.id, { id: "m-2", role: "operator", label: "You", body: "Downwards." });
  const earlier = "TASK-0050";
  // The project was made for TASK. This earlier task is tied to it by the project's id in the
  // note, whereas the next one names p-9, which isn't in the store.
  await dispatch("codex", { taskId: earlier, note: `Project ${project.id}: Sort the list` });
  await dispatch("codex", { taskId: "TASK-0051", note: "Project p-9: Something else" });

  const bridge = startBridge({ readOpsSnapshot });
  for (const taskId of [TASK, earlier, "TASK-0051"]) {
    const question = { steps: ["handOver"], boardFolderPath, taskId, agent: "codex" } as const;
    await attemptStart(bridge, question, (permit) =>
      dispatchTask(bridge, permit, { taskId, filePath: "/p" }),
    );
  }
  const whole = {
    note: `Project ${project.id}: the task is in the packet`,
    messages: ["Downwards."],
    continuityCanon: { decisionCount: 1 },
  };
  const { calls } = bridge.dispatchPacket.mock;
  expect(calls).toMatchObject([[whole], [whole], [{ taskId: "TASK-0051" }]]);
  // toMatchObject ignores additional fields, so the lack of a note needs its own check.
  expect(calls[2]?.[0]).not.toHaveProperty("note");

  // The hand-over remembered "/shop" for this task, so a new default doesn't move it.
  saveDefaultRepoPath("/page");
  expect(readDefaultRepoPath({ boardFolderPath, taskId: TASK })).toBe("/shop");
});

test("says in the thread that the operator's texts were too long, once for each message", async () => {
  const { boardFolderPath } = await makeActBoard();
  const { create, appendChat, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build", taskId: TASK, boardFolderPath });
  const body = "x".repeat(WORDS_MAX_CHARS + 1);
  appendChat(id, { id: "m-2", role: "operator", label: "You", body });
  const bridge = startBridge({ readOpsSnapshot });
  // No message is added between the two hand-overs. The notice's id contains that of the last
  // operator message, m-2, so the second attempt has the same id and adds nothing.
  for (let start = 1; start <= 2; start += 1) {
    const question = {
      steps: ["handOver"],
      boardFolderPath,
      taskId: TASK,
      agent: "codex",
    } as const;
    await attemptStart(bridge, question, (permit) =>
      dispatchTask(bridge, permit, { taskId: TASK, filePath: "/p" }),
    );
  }
  // The entries are the request, the long message and one notice. A repeated notice would be a
  // fourth.
  expect(get(id)?.chat.map(({ pill }) => pill?.text)).toEqual([
    undefined,
    undefined,
    "Not sent whole",
  ]);
});
