/*
 * Runs small shell scripts in place of agents and checks what a stop does to their processes,
 * their lane and their record. Each test starts a run on a board of its own, waits until the
 * script has got far enough, and then stops it. The final status comes from the program's exit,
 * which may be handled after the stop has resolved, so the tests poll for it.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { tempRoot } from "./leftovers/runTempLifecycle.js";
import { listRuns, retryRun, stopRun } from "./runControls.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { listLiveRuns } from "./runsAtQuit.js";
import { makeRunBoard } from "./testing/runBoard.js";
import { processesAt, refuseSignals } from "./testing/runProcesses.js";

/**
 * The trap is set before "ready" is printed, so whoever has seen that word knows that TERM is
 * already ignored.
 */
const STUBBORN = "trap '' TERM; echo ready; while :; do sleep 0.1; done";
/**
 * A wrapper that starts the agent as a child, and processes that an agent may start, each hidden in
 * a different way.
 */
const FAMILY = `
setsid sleep 601 &
env -i setsid sleep 602 &
setsid sh -c 'sleep 603 & true'
(${STUBBORN}) &
sleep 604`;

test("a run is stopped when nothing that it started lives, and until then its lane is taken", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", FAMILY);
  const input = await dispatch();
  const { runId, pid } = await startRun(input);
  const now = () => listRuns().find((run) => run.runId === runId);
  // A stop before this point could hit a shell that hasn't set its trap or started all its
  // children, and would prove less.
  await vi.waitUntil(() => now()?.tail.includes("ready") && processesAt().length >= 6);
  await expect(retryRun(runId)).rejects.toThrow("stop it first");
  const marker = path.join(tempRoot(), runId, ".cv-run.json");
  expect(JSON.parse(readFileSync(marker, "utf8"))).toMatchObject({
    ownerPid: process.pid,
    childPid: pid,
    launch: { file: expect.stringMatching(/\/bin\/codex$/), commandLine: null },
  });

  // Not awaited yet: the status changes within the call itself, and the next checks need the time
  // in which the stop is still going on.
  const stop = stopRun(runId);
  expect(now()?.status).toBe("stopping");
  expect(listLiveRuns()).toMatchObject([{ runId }]);
  await expect(startRun(input)).rejects.toThrow(`is being stopped (${runId}).`);
  expect(await stop).toBe(true);
  await vi.waitUntil(() => now()?.status === "killed");
  expect(processesAt()).toEqual([]);
  await vi.waitUntil(() => activeRuns.size === 0);
  expect(await stopRun(runId)).toBe(false);
});

test("a process that resists a stop is named, counts as active, and can be stopped again", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // Through exec the shell becomes the second sleep, so the run's own pid is listed under the name
  // "sleep".
  await agent("codex", "sleep 605 & exec sleep 606");
  const { runId, pid } = await startRun(await dispatch());
  const allowSignals = refuseSignals();
  await expect(stopRun(runId)).rejects.toThrow(
    /^Could not stop the agent process: still running: .*sleep \(pid \d+\)/,
  );
  const left = {
    status: "stopping",
    leftProcesses: expect.arrayContaining([{ pid, name: "sleep" }]),
  };
  expect(listLiveRuns()).toMatchObject([left]);
  allowSignals();
  // A failed attempt is forgotten once it has settled, so this call tries anew instead of
  // repeating the rejection.
  expect(await stopRun(runId)).toBe(true);
  await vi.waitUntil(() => activeRuns.size === 0);
  expect(listRuns()[0]).toMatchObject({ runId, status: "killed" });
  expect(listRuns()[0]).not.toHaveProperty("leftProcesses");
  expect(processesAt()).toEqual([]);
});

test("what an agent leaves behind at its end lives on, until the operator ends it", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // The first sleep gives up the agent's output. The second holds it open for about 2 s and then
  // ends, so one process is left.
  await agent("codex", "setsid sleep 607 > /dev/null 2>&1 & setsid sleep 2 & true");
  const input = await dispatch();
  const { runId } = await startRun(input);
  const now = () => listRuns().find((run) => run.runId === runId);
  await vi.waitUntil(() => now()?.leftProcesses);
  expect(now()).toMatchObject({ status: "exited", leftProcesses: [{ name: "sleep" }] });
  expect(processesAt()).toEqual(["sleep 607"]);
  expect(listLiveRuns()).toEqual([]);
  expect(await stopRun(runId)).toBe(true);
  expect(now()).toMatchObject({ status: "exited" });
  expect(now()).not.toHaveProperty("leftProcesses");
  expect(processesAt()).toEqual([]);
});
