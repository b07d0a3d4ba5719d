/*
 * Checks that a start is refused when an agent from an earlier session may still hold the lane and
 * the process table can't settle it.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { holdStartupOwnChildren, refuseIfKeptAgentRuns } from "./keptAgents.js";
import { runLogPath } from "./runFolders.js";
import { makeRunBoard } from "./testing/runBoard.js";

test("a lane isn't free because the computer's processes can't be read", async () => {
  const { agent, board, dispatch, machine } = await makeRunBoard();
  const input = await dispatch();
  // Without its first two parts, `mx1` and `1a`, this leaves the lane `TASK-0007-codex`.
  const runId = "mx1-1a-TASK-0007-codex";
  await mkdir(path.dirname(runLogPath(board, runId)), { recursive: true });
  await writeFile(runLogPath(board, runId), "");
  const recordedAt = new Date().toISOString();
  // The test's own process id, so that the recorded agent counts as alive.
  const kept = { pid: process.pid, runId, ownerPid: 1, recordedAt, tempDir: machine, launch: null };
  holdStartupOwnChildren([kept]);
  onTestFinished(() => holdStartupOwnChildren([]));
  await agent("ps", "exit 1");
  await expect(refuseIfKeptAgentRuns(input)).rejects.toThrow("is still running from before");
});
