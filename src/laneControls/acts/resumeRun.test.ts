import { expect, test } from "vitest";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { type ResumeQuestion, resumeRunChoice } from "./resumeRun.js";

test("continues a started task in its newest copy, or starts it again if there is none", async () => {
  const board = await makeActBoard();
  const inboxPath = "/board/inbox/claude.md";
  await board.dispatch("claude", { id: "d-1", agentId: "claude", inboxPath, pin: pinOf("/copy") });
  const read = () => readOpsSnapshot(board.boardFolderPath);
  const choose = async (changes: Partial<ResumeQuestion> = {}) =>
    resumeRunChoice({
      ops: await read(),
      taskId: TASK,
      state: "IN_PROGRESS",
      runs: [],
      ...changes,
    });

  expect(await choose()).toMatchObject({
    kind: "run",
    agentId: "claude",
    handoff: { workspace: "/copy" },
  });
  expect(await choose({ state: "RETURNED" })).toBeNull();
  const queued = runRecord("r", { taskId: TASK, status: "queued" });
  expect(await choose({ runs: [queued] })).toBeNull();
  expect(await choose({ runs: null })).toBeNull();
  const ended = { taskId: TASK, agent: "claude", status: "failed" } as const;
  const now = runRecord("now", { ...ended, startedAt: new Date().toISOString() });
  const old = runRecord("old", { ...ended, startedAt: "2020-01-01T00:00:00.000Z" });
  expect(await choose({ runs: [now, old] })).toMatchObject({ last: { runId: "now" } });
  expect(await choose({ runs: [old] })).toMatchObject({ last: undefined });

  await board.dispatch("codex", { id: "d-2", agentId: "codex", inboxPath });
  expect(await choose()).toEqual({ kind: "start-again", agentId: "codex" });
});
