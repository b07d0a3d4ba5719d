import { expect, test } from "vitest";
import { appendRecord, makeBoard } from "../../record/testing/boards.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { computeVerifyAttestation } from "./verifyAttestation.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

test("a pack states what the accept gate would say", async () => {
  const { request } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const { boardFolderPath, workspacePath: workspace } = request;
  const lanes = [
    { agentId: "claude", taskId: TASK },
    { agentId: "codex", taskId: TASK },
  ];
  expect(await computeVerifyAttestation(boardFolderPath, lanes)).toMatchObject({
    chainValid: true,
    lanes: [
      { state: "passed", workspace, recordId: expect.stringMatching(/^verify-/) },
      { state: "not_verified", workspace: null, detail: expect.stringContaining("for codex on") },
    ],
    unlistedVerifyRecordCount: 0,
  });
  const none = await computeVerifyAttestation(boardFolderPath, []);
  expect(none.unlistedVerifyRecordCount).toBe(1);
  const stranger = [{ agentId: "nobody", taskId: TASK }];
  await expect(computeVerifyAttestation(boardFolderPath, stranger)).rejects.toThrow("nobody");
});

test("a board without a record attests nothing", async () => {
  const board = await makeBoard();
  const lanes = [{ agentId: "", taskId: TASK }];
  expect(await computeVerifyAttestation(board, lanes)).toMatchObject({
    chainValid: false,
    lanes: [{ state: "not_verified", detail: expect.stringContaining("no event chain exists") }],
  });
  await appendRecord(board, "v-1");
  expect(await computeVerifyAttestation(board, [])).toMatchObject({ chainValid: true });
});
