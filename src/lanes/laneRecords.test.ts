/*
 * Checks that a lane's newest dispatch and verification are found even when the lists of recent
 * entries are empty, and that malformed chain positions are rejected. The first test writes to a
 * board, reads one snapshot and derives altered copies from it. The second needs no board.
 */
import { expect, test } from "vitest";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { latestDispatchFor } from "./laneRecords.js";
import { latestVerifyOnPin } from "./verifyState.js";
import { snapshotAtPosition, toChainRef, validatedChainHead } from "./witness/witnessRecords.js";

const COPY = "/work/claude-copy";
const verify = (id: string) => ({
  id,
  type: "verify" as const,
  taskId: TASK,
  workspace: COPY,
  checkCount: 1,
  failCount: 0,
  infraCount: 0,
  allPassed: true,
  policyAllowed: true,
  pinStatus: "intact",
  pinDetails: [],
  at: "2026-03-02T10:00:00.000Z",
});

test("judges a lane by its own entries, even on a busy board", async () => {
  const board = await makeActBoard();
  const asked = { id: "d-1", agent: "Claude Code", agentId: "claude", pin: pinOf(COPY) };
  // The order of these writes matters: the dispatch takes position 1, v-2 takes 2 and v-3 takes 3,
  // and the assertions below count on that.
  await board.dispatch("claude", asked);
  await board.record(verify("v-2"));
  await board.record(verify("v-3"));
  const recent = await readOpsSnapshot(board.boardFolderPath);
  // What the snapshot looks like after 200 more entries about other tasks.
  const ops = { ...recent, recentDispatches: [], recentVerifies: [] };

  expect(latestDispatchFor(ops, TASK, "claude")?.id).toBe("d-1");
  expect(latestDispatchFor(ops, TASK, "codex")).toBeUndefined();
  expect(latestVerifyOnPin(ops, TASK, "claude")?.id).toBe("v-3");
  expect(validatedChainHead(ops)?.position).toBe(3);
  expect(validatedChainHead({ ...ops, chainHeadPosition: 2 })).toBeNull();

  // At an earlier position, nothing later is known about the lane.
  expect(latestVerifyOnPin(snapshotAtPosition(recent, 2), TASK, "claude")?.id).toBe("v-2");
  // Position 1 covers the dispatch alone, so neither verification is visible yet.
  expect(latestVerifyOnPin(snapshotAtPosition(recent, 1), TASK, "claude")).toBeUndefined();
});

// Zero isn't positive, 1.5 isn't whole, and 2 ** 53 is one above the largest safe integer.
test.each([0, 1.5, 2 ** 53, undefined])("ignores the invalid position %s", (chainPosition) => {
  const place = chainPosition === undefined ? {} : { chainPosition };
  expect(toChainRef({ id: "d-1", chainHash: "abc", ...place })).toBeNull();
});
