/*
 * Starts real sleeping processes and checks how runs of an earlier session are found again,
 * listed, stopped and kept from blocking or freeing a lane wrongly. The tests with a marker write
 * it into a fresh folder, pass the registry read from there to `takeUpEarlierRuns`, and then look
 * at the listing and the lane check. The board test has only the saved history and reaches the
 * same state through the first listing. Both paths put what they find into the shared map
 * `unwatchedRuns`, which a repeating timer then re-examines.
 */
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { hasExited } from "../../platform/processes.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeBoard } from "../../record/testing/boards.js";
import { refuseIfLaneLive } from "../oneRunPerLane.js";
import { listRuns, listRunsForBoard, stopRun } from "../runControls.js";
import { saveRun } from "../runHistory.js";
import { unwatchedRuns } from "../runRecords.js";
import { listLiveRuns } from "../runsAtQuit.js";
import {
  ownRunId,
  recordRun,
  startedRun,
  startProcess,
  startSleeper,
} from "../testing/runProcesses.js";
import { readOwnChildRegistry } from "./ownChildren.js";
import { createRunTempDir } from "./runTempLifecycle.js";
import { takeUpEarlierRuns } from "./unwatchedRuns.js";

// The map belongs to the module, so a live run left in it would block the lane that the next test
// uses.
afterEach(() => unwatchedRuns.clear());

/**
 * With no workspace on either side, lanes are compared by board folder, task and agent. The
 * agent's name appears only in the refusal.
 */
const lane = {
  boardFolderPath: "/board",
  taskId: "TASK-0007",
  agent: "codex",
  workspace: null,
  agentName: "Codex",
};
const statuses = () => listRuns().map(({ runId, status }) => [runId, status]);

test("only a proven process of an earlier run blocks its lane, and all its processes can be stopped", async () => {
  const base = await makeFolder();
  const stranger = startSleeper();
  // The process is alive, but its start mark differs from the recorded one, as when a process id
  // was reused. The id alone must not count as proof.
  await recordRun(base, ownRunId(1), stranger.pid, { childStartMark: "before:1" });
  const before = statuses();
  await takeUpEarlierRuns(readOwnChildRegistry(base));
  expect(statuses()).toEqual(before);
  // Throws when the lane is taken, so the bare call is the assertion.
  refuseIfLaneLive(lane);

  const agent = startSleeper();
  // Another process has got the id of the application that started the run.
  await recordRun(base, ownRunId(2), agent.pid, { ownerPid: stranger.pid });
  // No marker holds this process id. Only the run id in its environment ties it to the run, and
  // stopping must reach it too.
  const survivor = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(2) });
  await takeUpEarlierRuns(readOwnChildRegistry(base));
  expect(statuses()).toContainEqual([ownRunId(2), "running-from-before"]);
  expect(() => refuseIfLaneLive(lane)).toThrow(
    `from before Ostrand was closed (${ownRunId(2)}, pid ${agent.pid})`,
  );
  expect(await stopRun(ownRunId(2))).toBe(true);
  expect([agent, survivor, stranger].map(hasExited)).toEqual([true, true, false]);
  refuseIfLaneLive(lane);
});

test("an agent is known too when its application was killed before it recorded the process", async () => {
  const base = await makeFolder();
  const folder = await createRunTempDir({ ...startedRun(ownRunId(5), 0), status: "queued" }, base);
  const marker = path.join(folder, ".cv-run.json");
  const recorded = JSON.parse(await readFile(marker, "utf8"));
  // The marker names the test's own process as owner, and runs with a living owner are skipped.
  // Another process id makes the owner count as gone.
  await writeFile(marker, JSON.stringify({ ...recorded, ownerPid: 99999999 }));
  // The marker has no child id, so the first process found with the run's id is taken for the
  // agent.
  const agent = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(5) });
  await takeUpEarlierRuns(readOwnChildRegistry(base));
  expect(statuses()[0]).toEqual([ownRunId(5), "running-from-before"]);
  expect(() => refuseIfLaneLive(lane)).toThrow(`(${ownRunId(5)}, pid ${agent.pid})`);
  expect(await stopRun(ownRunId(5))).toBe(true);
  expect(hasExited(agent)).toBe(true);
});

test("what an ended run left behind is known after a restart too, and holds no lane", async () => {
  const base = await makeFolder();
  const server = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(3) });
  const ended = { status: "exited", exitCode: 0, endedAt: "2026-03-02T09:00:00.000Z" };
  await recordRun(base, ownRunId(3), 99999998, {
    run: { ...startedRun(ownRunId(3), 99999998), ...ended },
  });
  await takeUpEarlierRuns(readOwnChildRegistry(base));
  const leftProcesses = [{ pid: server.pid, name: "sleep" }];
  // Leftovers are listed only by a later look of the timer, and only once the run's end is at
  // least two seconds past.
  await vi.waitUntil(() => listRuns()[0]?.leftProcesses);
  expect(listRuns()[0]).toMatchObject({ runId: ownRunId(3), status: "exited", leftProcesses });
  refuseIfLaneLive(lane);
});

// If the agent ended early, the run is never shown as running. Otherwise a look finds the agent's
// id missing among the living processes and changes "running-from-before" to "unknown-after-quit".
test.each([
  ["before the restart", true],
  ["while it is watched", false],
])(
  "a run from before is over when its agent has ended %s, and names what it left",
  async (_, early) => {
    const base = await makeFolder();
    const agent = startSleeper();
    await recordRun(base, ownRunId(8), agent.pid);
    const server = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(8) });
    // `kill` only sends the signal. Without waiting for the exit, the agent could still be found
    // alive.
    const endAgent = () => agent.kill() && once(agent, "exit");
    if (early) await endAgent();
    await takeUpEarlierRuns(readOwnChildRegistry(base));
    if (!early) {
      expect(statuses()[0]).toEqual([ownRunId(8), "running-from-before"]);
      await endAgent();
    }
    await vi.waitUntil(() => listRuns()[0]?.leftProcesses);
    const leftProcesses = [{ pid: server.pid, name: "sleep" }];
    expect(listRuns()[0]).toMatchObject({ status: "unknown-after-quit", leftProcesses });
    refuseIfLaneLive(lane);
  },
);

test("the first listing of a board finds what lives of its runs, also when no marker names it", async () => {
  const boardFolderPath = await makeBoard();
  const agent = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(6) });
  // The saved process id matches a living process, so this run alone counts as live. The other two
  // have an id that none of their living processes has.
  await saveRun({ ...startedRun(ownRunId(6), agent.pid), boardFolderPath });
  startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(7) });
  const ended = { status: "exited", exitCode: 0, endedAt: "2026-03-02T09:00:00.000Z" } as const;
  await saveRun({ ...startedRun(ownRunId(7), 99999998), boardFolderPath, ...ended });
  // Nobody saw how this agent ended, and its server lives on.
  startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(9) });
  await saveRun({ ...startedRun(ownRunId(9), 99999998), boardFolderPath });
  const listed = await listRunsForBoard(boardFolderPath);
  const statusOf = (id: string) => listed.find(({ runId }) => runId === id)?.status;
  expect([ownRunId(6), ownRunId(7), ownRunId(9)].map(statusOf)).toEqual([
    ...["running-from-before", "exited", "unknown-after-quit"],
  ]);
  expect(listLiveRuns()).toMatchObject([{ runId: ownRunId(6) }]);
  // The listing covers every board, so runs of other tests must be filtered out.
  const left = () =>
    listRuns()
      .filter((run) => run.boardFolderPath === boardFolderPath && run.leftProcesses)
      .map(({ runId }) => runId);
  await vi.waitUntil(() => left().length === 2);
  expect(left().sort()).toEqual([ownRunId(7), ownRunId(9)]);
});

test("a lane isn't free because the computer's processes can't be read", async () => {
  const base = await makeFolder();
  await recordRun(base, ownRunId(4), startSleeper().pid);
  // Stands in for `ownProcessFinder`: the outer function takes the record, the inner one does the
  // search and fails. `takeUp` then falls back to whether the recorded id is alive.
  const unreadable = () => () => Promise.reject(new Error("No answer."));
  await takeUpEarlierRuns(readOwnChildRegistry(base), unreadable);
  expect(() => refuseIfLaneLive(lane)).toThrow("is still running from before");
  // A failed search must not pass for a successful stop, so the run keeps its status and its lane.
  await expect(stopRun(ownRunId(4))).rejects.toThrow("No answer.");
  expect(statuses()[0]).toEqual([ownRunId(4), "running-from-before"]);
});
