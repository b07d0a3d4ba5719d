import { appendFile, readFile, rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { resolveChainAcceptGate } from "./acceptGate.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

const returned = `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${TASK}\nagent=claude\nstate=RETURNED\nverdict=Done\n\`\`\`\n`;

/** Started work whose file gets a new name. */
async function renamedWork(returnsFirst: boolean) {
  const { request, dispatch, records } = await makeReturnedWork();
  const { boardFolderPath, filePath: earlier } = request;
  if (returnsFirst) {
    await appendFile(earlier, returned);
    await verifyReturnedPacket(request);
    await readOpsSnapshot(boardFolderPath);
  }
  const filePath = path.join(boardFolderPath, "queue", `${TASK}-mend-the-map.md`);
  await rename(earlier, filePath);
  const act = (action: string, changes: object = {}) =>
    appendPacketEvent({
      ...{ boardFolderPath, filePath, taskId: TASK, agentId: "claude" },
      ...{ verdict: "As agreed.", action, operatorReason: "Wait.", ...changes },
    });
  return { request: { ...request, filePath }, earlier, dispatch, records, act };
}

test("a task whose file is renamed while its agent works keeps its lane to the end", async () => {
  const { request, earlier, dispatch, records, act } = await renamedWork(false);
  const { boardFolderPath, filePath } = request;
  await act("operator_hold");
  await act("operator_release", { filePath: earlier });
  const [assignment] = (await readOpsSnapshot(boardFolderPath)).laneAssignments;
  expect(assignment).toMatchObject({ taskId: TASK, packetPath: filePath });
  const steer = {
    steeringNote: "Mind the rivers.",
    laneCommandAssignmentId: assignment?.assignmentId,
    laneCommandRequestId: "request-0001",
  };
  await act("operator_steer", steer);
  expect((await records()).at(-1)).toMatchObject({ packetPath: earlier });

  // The agent appends its return to the name that it was told.
  await writeFile(earlier, returned);
  expect((await readOpsSnapshot(boardFolderPath)).latestLaneReturns).toMatchObject([
    { taskId: TASK, agent: "claude", verdict: "Done" },
  ]);
  expect(currentStateFromMarkdown(await readFile(filePath, "utf8"))).toBe("RETURNED");
  await verifyReturnedPacket(request);
  await act("accept", { state: "AUDITED", workspacePath: request.workspacePath });
  expect((await records()).at(-1)).toMatchObject({ type: "accept" });

  await dispatch({ filePath });
  const [again] = (await readOpsSnapshot(boardFolderPath)).laneAssignments;
  expect(again?.packetPath).toBe(filePath);
  expect((await records()).at(-1)).toMatchObject({ packetPath: filePath });
});

test("checks still count after the file of their task was renamed", async () => {
  const { request, records } = await renamedWork(true);
  const { boardFolderPath } = request;
  const before = await records();
  expect((await readOpsSnapshot(boardFolderPath)).signalIngest.signalsAppended).toBe(0);
  expect(await records()).toEqual(before);
  expect(await resolveChainAcceptGate(boardFolderPath, TASK)).toMatchObject({ green: true });

  // Under the earlier name, the same words are a new return.
  await writeFile(path.join(boardFolderPath, "queue", `${TASK}-mend.md`), returned);
  expect((await readOpsSnapshot(boardFolderPath)).signalIngest.signalsAppended).toBe(1);
  expect((await readOpsSnapshot(boardFolderPath)).signalIngest.signalsAppended).toBe(0);
  expect(await resolveChainAcceptGate(boardFolderPath, TASK)).toMatchObject({ green: false });
});
