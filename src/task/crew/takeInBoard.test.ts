/*
 * Runs a return through a real board folder: signals are appended to files on disk, the board is
 * read again and taken into a project. Two controls of the same lane, one holding an error and one
 * a draft, show what survives each round. The dispatch and the crew status must be in place first,
 * because a lane without a task id gets no evidence and its round isn't followed.
 */
import { appendFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { laneControlId } from "../../../common/board/lanes.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { laneAct } from "../../laneControls/acts/laneActs.js";
import { projectsStore } from "../../project/projectsStore.js";
import { createTaskPageStore } from "../state/taskPageStore.js";
import { takeInBoard } from "./takeInBoard.js";

test("keeps what was said of a return when it comes in again from another file, and ends it with a new one", async () => {
  const { boardFolderPath, filePath, dispatch } = await makeActBoard("IN_PROGRESS");
  await dispatch("codex", { id: "d-1" });
  const handoff = join(boardFolderPath, "handoffs", "FOR-CODEX-NOW.md");
  const { create, updateCrewStatus } = projectsStore.getState();
  const { id } = create({ ask: "Sort the list", workflow: "build", agents: ["codex"] });
  updateCrewStatus(id, [{ id: "codex", status: "sent", taskId: TASK }]);
  const page = createTaskPageStore();
  // Writes one signal, takes the board in as the page would, and gives back the chain position of
  // the latest return, so that rounds can be compared.
  const returnIn = async (file: string, verdict: string) => {
    const said = `task=${TASK}\nagent=codex\nstate=RETURNED\nverdict=${verdict}`;
    await appendFile(file, `\n\`\`\`text\nTAVRIN_SIGNAL:\n${said}\n\`\`\`\n`);
    const ops = await readOpsSnapshot(boardFolderPath);
    takeInBoard(id, { boardFolderPath, ops, runs: [] }, page);
    return ops.latestLaneReturns[0]?.chainPosition;
  };
  const place = { boardFolderPath, taskId: TASK, lane: laneControlId(TASK, "codex") };
  const accept = laneAct("accept", place);
  const changes = laneAct("changes", place);

  const first = await returnIn(filePath, "Sorted.");
  const refused = { kind: "error", text: "Run the checks first." } as const;
  accept.set(refused);
  changes.set({ kind: "draft" });
  // The higher position proves that the second file really was read as a later signal, so the kept
  // error isn't just due to nothing having arrived.
  expect(await returnIn(handoff, "Sorted.")).toBeGreaterThan(first ?? 0);
  expect(accept.phase()).toEqual(refused);
  // A different verdict makes it a new return, which ends the error of the earlier one.
  await returnIn(filePath, "Sorted downwards.");
  expect(accept.phase()).toBeUndefined();
  // The operator may be writing in it.
  expect(changes.phase()).toEqual({ kind: "draft" });
});
