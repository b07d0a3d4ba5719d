/*
 * Checks which agents' work can be resumed, by writing dispatches to one test board, reading the
 * snapshot back and deriving the task's standing from it. Each dispatch or return adds to the same
 * board, so the expectations depend on the order of the steps.
 */
import { expect, test } from "vitest";
import type { RunRecord } from "../../../common/runs/runs.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { resumableRun, resumableRuns } from "./resumeRun.js";

test("continues a started task in its newest copy, or tells the operator to do it", async () => {
  const board = await makeActBoard();
  const inboxPath = "/board/inbox/claude.md";
  await board.dispatch("claude", { id: "d-1", agentId: "claude", inboxPath, pin: pinOf("/copy") });
  // Reads the board again on each call, so it sees whatever was dispatched up to then. Without an
  // agent it takes the first run in order.
  const choose = async (runs: readonly RunRecord[] | null = [], agentId?: string) => {
    const ops = await readOpsSnapshot(board.boardFolderPath);
    const standing = standingOnBoard({ ops, taskId: TASK, state: "IN_PROGRESS", runs });
    const question = { ops, taskId: TASK, standing, runs };
    return agentId ? resumableRun({ ...question, agentId }) : resumableRuns(question)[0];
  };

  expect(await choose()).toMatchObject({ agentId: "claude", handoff: { workspace: "/copy" } });
  // A queued run is still active, so there is nothing to resume. Runs that weren't read yet (null)
  // give the same answer, as one of them could be active.
  expect(await choose([runRecord("r", { agent: "claude", status: "queued" })])).toBeUndefined();
  expect(await choose(null)).toBeUndefined();
  const ended = { agent: "claude", status: "failed" } as const;
  const own = runRecord("own", { ...ended, dispatchId: "d-1" });
  // This run began long before `d-1` was written, so `last` stays undefined while the task itself
  // can still be resumed.
  const old = runRecord("old", { ...ended, startedAt: "2020-01-01T00:00:00.000Z" });
  expect(await choose([own, old])).toMatchObject({ last: { runId: "own" } });
  expect(await choose([old])).toMatchObject({ last: undefined });

  await board.dispatch("codex", { id: "d-2", agentId: "codex", inboxPath });
  // A dispatch without a pinned copy offers codex no run, and claude's own offer stays as it was.
  expect(await choose([], "codex")).toBeUndefined();
  expect(await choose([], "claude")).toMatchObject({ agentId: "claude" });
  await board.dispatch("cursor", { id: "d-3", agentId: "cursor", inboxPath, pin: pinOf("/c") });
  expect(await choose([], "cursor")).toMatchObject({ canRun: false });

  // One agent's return doesn't hide that the others wait for their run.
  const returned = { agent: "claude", state: "RETURNED", at: new Date().toISOString() };
  await board.record({ id: "r-1", type: "agent_signal", taskId: TASK, ...returned });
  const ops = await readOpsSnapshot(board.boardFolderPath);
  const standing = standingOnBoard({ ops, taskId: TASK, state: "RETURNED", runs: [] });
  expect(standing.stage).toBe("returned");
  const waiting = resumableRuns({ ops, taskId: TASK, standing, runs: [] });
  expect(waiting.map(({ agentId }) => agentId)).toEqual(["cursor"]);
});
