/*
 * Starts real child processes as agents, stops them through `stopRun`, and compares its answer
 * with the status that the run gets in memory and in the history. The `windows` helper supplies
 * the system's answer, so that its code and message can differ from what really happened to the
 * process. The active runs are shared by the tests, so each of them waits until none is left
 * before it ends.
 */
import { spawn, spawnSync } from "node:child_process";
import { expect, onTestFinished, test, vi } from "vitest";
import { hasExited, type ProgramResult } from "../platform/processes.js";
import { programOutput } from "../platform/programOutput.js";
import { listRuns, listRunsForBoard, stopRun } from "./runControls.js";
import { readRunHistory } from "./runHistory.js";
import { startRun } from "./runManager.js";
import { activeRuns, flushRunHistory } from "./runRecords.js";
import { makeRunBoard } from "./testing/runBoard.js";

const output = (text: string) => programOutput(Buffer.from(text), false);

/** The answer of Windows to a stop, given after `before`. */
function windows(
  code: number,
  stderr: string,
  before: (pid: number) => Promise<unknown>,
  stdout = "",
) {
  // Kills nothing by itself: `before` alone decides what has become of the process by the time the
  // answer arrives.
  const taskkill = async (pid: number): Promise<ProgramResult> => {
    await before(pid);
    return { end: { kind: "exited", code }, stdout: output(stdout), stderr: output(stderr) };
  };
  return { platform: "win32" as const, taskkill };
}

const GONE = [128, 'ERROR: The process "7" not found.'] as const;

test.each([
  [
    "after its end",
    () => vi.waitUntil(() => [...activeRuns.values()].every((run) => hasExited(run.child))),
  ],
  ["before its end", async () => {}],
])("a stop that finds the process gone %s doesn't make it a killed run", async (_, before) => {
  const { board, agent, dispatch } = await makeRunBoard();
  await agent("codex", "sleep 0.3");
  const { runId } = await startRun(await dispatch());
  // True although nothing was killed: the process ends by itself, so the run is recorded as
  // exited.
  expect(await stopRun(runId, windows(...GONE, before))).toBe(true);
  await vi.waitUntil(() => activeRuns.size === 0);
  await flushRunHistory();
  expect(listRuns()[0]).toMatchObject({ runId, status: "exited" });
  expect(await readRunHistory(board)).toMatchObject([{ runId, status: "exited" }]);
  // Memory and history both hold the run here, and the list for the board has to name it once.
  expect((await listRunsForBoard(board)).filter((run) => run.runId === runId)).toHaveLength(1);
});

test("a process that ended together with its parent doesn't make a stop fail", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "exec sleep 60");
  const { runId } = await startRun(await dispatch());
  // The message names two processes: one that has already ended, and in brackets its parent, for
  // which the test uses its own living process. The stop would fail if it took that one for a
  // survivor.
  const ended = spawnSync("true").pid;
  const missing = `FEHLER: Der Prozess mit PID ${ended} (untergeordneter Prozess von PID ${process.pid}) konnte nicht beendet werden.\r\nUrsache: Keine Instanz der Aufgabe wird ausgeführt.\r\n`;
  const kill = async (pid: number) => process.kill(pid, "SIGKILL");
  expect(await stopRun(runId, windows(255, missing, kill, "ERFOLGREICH: …"))).toBe(true);
  await vi.waitUntil(() => activeRuns.size === 0);
  expect(listRuns()[0]).toMatchObject({ runId, status: "killed" });
});

test("a stop names the process that Windows left alive", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "exec sleep 60");
  const { runId } = await startRun(await dispatch());
  const child = spawn("sleep", ["60"]);
  onTestFinished(() => void child.kill());
  const refused = `FEHLER: Der Prozess mit PID ${child.pid} konnte nicht beendet werden.`;
  // The agent itself dies, so the error is about the other process alone, and the run still leaves
  // the active ones.
  const kill = async (pid: number) => process.kill(pid, "SIGKILL");
  await expect(stopRun(runId, windows(255, refused, kill))).rejects.toThrow(
    `Could not stop the agent process: ${refused} Still running: ${child.pid}.`,
  );
  await vi.waitUntil(() => activeRuns.size === 0);
});

test("a stop that the system refuses says why, and may be tried again", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "exec sleep 60");
  const { runId } = await startRun(await dispatch());
  const refused = windows(1, "ERROR: Access is denied.\r\n", async () => {});
  await expect(stopRun(runId, refused)).rejects.toThrow(
    "Could not stop the agent process: ERROR: Access is denied.",
  );
  expect(listRuns()[0]).toMatchObject({ runId, status: "running" });
  // Without the `windows` answer, this stop really ends the agent that the refusal left running.
  expect(await stopRun(runId)).toBe(true);
  await vi.waitUntil(() => activeRuns.size === 0);
  expect(listRuns()[0]).toMatchObject({ runId, status: "killed" });
});
