/*
 * Checks what becomes of agents when their application quits, is killed or stops them. Where the
 * application itself has to go, it runs as a separate program that starts one run and reports in
 * lines of JSON. The test process then plays the next session: it takes up the earlier runs and
 * looks at lanes, packets and history. An agent is a shell script, often held back by a file that
 * the test creates when it is ready. The last test needs no process and compares the text of the
 * question at quit.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { createInterface } from "node:readline";
import { expect, test, vi } from "vitest";
import { describeQuitChoices } from "../../common/runs/quitChoices.js";
import type { RunRecord, RunStartInput } from "../../common/runs/runs.js";
import { pause } from "../platform/heldFiles.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { testProgram } from "../platform/testing/testProgram.js";
import { eventPathOf, verifyEventChain } from "../record/headRecords.js";
import { readOwnChildRegistry } from "./leftovers/ownChildren.js";
import { planRunTempSweep, tempRoot } from "./leftovers/runTempLifecycle.js";
import { takeUpEarlierRuns } from "./leftovers/unwatchedRuns.js";
import { refuseIfLaneLive } from "./oneRunPerLane.js";
import { signalBlocks } from "./returns/signalBlocks.js";
import { listRuns, listRunsForBoard, stopRun } from "./runControls.js";
import { readRunHistory } from "./runHistory.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { listLiveRuns, stopLiveRuns } from "./runsAtQuit.js";
import { makeRunBoard, printReturn } from "./testing/runBoard.js";
import { processesAt } from "./testing/runProcesses.js";

/**
 * Starts an application in a process of its own, because the test couldn't survive its death
 * otherwise. Its first line is the record of the started run, so reading that line also waits for
 * the start. Lines must be taken from this one iterator, in order. Closing its input makes it
 * quit.
 */
function startApp(input: RunStartInput) {
  const app = spawn(process.execPath, [testProgram("quittingApp"), JSON.stringify(input)], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  return { app, lines: createInterface(app.stdout)[Symbol.asyncIterator]() };
}

test("an agent that is kept at quit runs to its end, and holds its lane until then", async () => {
  const { board, agent, dispatch, machine } = await makeRunBoard();
  // Much more than a pipe can hold, so that the agent can't end unless somebody reads.
  await agent(
    "codex",
    `yes | head -c 3000000; until [ -e "${machine}/go" ]; do sleep 0.1; done; yes | head -c 3000000; echo > "${machine}/last"`,
  );
  const input = await dispatch();
  const { app, lines } = startApp(input);
  const run: RunRecord = JSON.parse((await lines.next()).value);
  app.stdin.end();
  const accounting = JSON.parse((await lines.next()).value);
  expect(accounting.unknownAfterQuit).toEqual([run.runId]);
  // If the program has already exited, the event won't come again and waiting for it would hang.
  if (app.exitCode === null) await once(app, "exit");
  const pid = run.pid ?? 0;
  expect(isProcessAlive(pid)).toBe(true);

  const [remembered] = await readRunHistory(board);
  expect(remembered).toMatchObject({ status: "unknown-after-quit", exitCode: null });
  expect(readFileSync(run.logPath, "utf8").slice(-200)).toMatch(
    /\n\[Ostrand quit at \S+ while this run was live; its outcome was not observed\]\n$/,
  );

  // Simulates the next start of the application.
  await takeUpEarlierRuns(readOwnChildRegistry());
  const now = () => listRuns().find(({ runId }) => runId === run.runId);
  await listRunsForBoard(board);
  expect(now()).toMatchObject({ status: "running-from-before", taskId: "TASK-0007", pid });
  expect(listLiveRuns()).toMatchObject([{ runId: run.runId }]);
  await expect(startRun(input)).rejects.toThrow(
    `start refused: TASK-0007 → Codex is still running from before Ostrand was closed (${run.runId}, pid ${pid}). Stop it or wait for it to finish.`,
  );
  // The agent still works with its temporary folder, so a sweep has to leave it alone.
  expect((await planRunTempSweep()).entries).toMatchObject([{ wouldRemove: false }]);
  writeFileSync(path.join(machine, "go"), "");
  // The script writes this file after its second flood of 3,000,000 bytes, so its appearance shows
  // that the agent wasn't held up by its output.
  await vi.waitUntil(() => existsSync(path.join(machine, "last")));
  await vi.waitUntil(() => now()?.status === "unknown-after-quit");
  await agent("codex", "true");
  // A start is refused while the lane is taken. The refusal becomes false, so the start is tried
  // again every 100 ms until the lane is free.
  await vi.waitUntil(() => startRun(input).catch(() => false), { interval: 100 });
});

test("an agent that outlives its application has returned before its lane is free", async () => {
  const { agent, dispatch, machine } = await makeRunBoard();
  await agent(
    "kimi",
    `until [ -e "${machine}/go" ]; do sleep 0.1; done; ${printReturn()} >> "$2"/TASK-0007-sort-the-list.md`,
  );
  const input = await dispatch("kimi");
  const { app, lines } = startApp(input);
  await lines.next();
  // SIGKILL leaves the application no chance to record anything or to say goodbye to its agent.
  app.kill("SIGKILL");
  await once(app, "close");
  await takeUpEarlierRuns(readOwnChildRegistry());
  const lane = { ...input, workspace: input.workspace ?? null, agentName: "Kimi" };
  expect(() => refuseIfLaneLive(lane)).toThrow("is still running from before");
  writeFileSync(path.join(machine, "go"), "");
  const isFree = () => {
    try {
      refuseIfLaneLive(lane);
      return true;
    } catch {
      return false;
    }
  };
  // Looks every millisecond, so that the packet is read right after the lane has become free. With
  // a longer interval, a return that came too late could go unnoticed.
  await vi.waitUntil(isFree, { interval: 1, timeout: 30_000 });
  expect(signalBlocks(readFileSync(input.packetPath, "utf8"))).toHaveLength(1);
});

test("an application that is killed at any moment leaves whole packets and free lanes", async () => {
  const { board, agent, dispatch } = await makeRunBoard();
  // The first agent outlives its application, even on a slow machine.
  await agent("codex", `case $PWD in *TASK-100) sleep 2;; esac; sleep 0.1; ${printReturn()}`);
  const tasks = Array.from({ length: 10 }, (_, n) => `TASK-${100 + n}`);
  const inputs: RunStartInput[] = [];
  for (const taskId of tasks) inputs.push(await dispatch("codex", taskId));
  // The packet's text without its task id, so that it can be compared with the packets of the
  // other tasks.
  const before = readFileSync(inputs[0]?.packetPath ?? "", "utf8").replace("TASK-100", "");

  // All ten applications run at once and are killed at different moments after their start: the
  // first at once, the next after 50 ms, and so on up to 400 ms for the ninth. The tenth is killed
  // as soon as its return is in the packet.
  const returned = await Promise.all(
    inputs.map(async (input, n) => {
      const { app, lines } = startApp(input);
      await lines.next();
      const returns = () => signalBlocks(readFileSync(input.packetPath, "utf8")).length;
      // Wait until the last one has returned.
      if (n === inputs.length - 1) await vi.waitUntil(returns);
      else await pause(n * 50);
      app.kill("SIGKILL");
      await once(app, "close");
      const packet = readFileSync(input.packetPath, "utf8");
      const blocks = signalBlocks(packet).length;
      // Without a return the packet must be just as it was dispatched. With one, it must have its
      // new State and end with the closed block, which a half-written file wouldn't.
      if (blocks === 0) expect(packet.replace(input.taskId, "")).toBe(before);
      else expect(packet).toMatch(/\nState: RETURNED\n.*\n```\n$/s);
      return blocks;
    }),
  );
  // Proves that the kills fell on both sides of a return. The first agent sleeps for 2 s, so its
  // packet has none yet, and the last application was killed after its return.
  expect(returned).toContain(0);
  expect(returned).toContain(1);

  // The applications shared one record and were killed while they may have been writing to it.
  expect(await verifyEventChain(eventPathOf(board), { fresh: true })).toMatchObject({
    valid: true,
  });
  await listRunsForBoard(board);
  await takeUpEarlierRuns(readOwnChildRegistry());
  // Agents that are still alive hold their lanes for a while, so each start is repeated until it
  // succeeds.
  const again = inputs.map((input) =>
    vi.waitUntil(() => startRun(input).catch(() => false), { interval: 100 }),
  );
  await Promise.all(again);
});

test("stopping at quit leaves no process, also of an agent that ignores it", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "sleep 60");
  await agent("kimi", "trap '' TERM; echo ready; while :; do sleep 0.1; done");
  const polite = await startRun(await dispatch("codex"));
  const stubborn = await startRun(await dispatch("kimi"));
  // The first output is "ready", which comes after the trap is set. Stopped earlier, this agent
  // could still end at TERM like the other one.
  await vi.waitUntil(() => activeRuns.get(stubborn.runId)?.record.tail);
  const runIds = [polite.runId, stubborn.runId];
  expect(listLiveRuns().map(({ runId }) => runId)).toEqual(runIds);
  // The second agent ignores TERM, so a stop that sent nothing stronger would leave it alive.
  expect(await stopLiveRuns()).toEqual({ stopped: runIds, unconfirmed: [], failed: [] });
  expect(listLiveRuns()).toEqual([]);
  expect(processesAt()).toEqual([]);
});

test("an agent of another application holds its lane, even if no marker names it", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "sleep 60");
  const input = await dispatch();
  const { app, lines } = startApp(input);
  const { runId, pid }: RunRecord = JSON.parse((await lines.next()).value);
  // Removes the markers while the other application and its agent are still running, so the run
  // has to be recognised without them.
  rmSync(tempRoot(), { recursive: true });
  await expect(startRun(input)).rejects.toThrow(`is still running from before`);
  // The run was started by another process, yet it can be stopped from this one by its id.
  expect(await stopRun(runId)).toBe(true);
  expect(isProcessAlive(pid ?? 0)).toBe(false);
  app.kill("SIGKILL");
  await once(app, "close");
});

const run = (status: RunRecord["status"]) => ({ agent: "codex", taskId: "TASK-1", status });

test("the question names what is live, and what becomes of it on this platform", () => {
  const { message, detail, buttons } = describeQuitChoices(
    [run("running"), run("queued")],
    "linux",
  );
  expect(message).toBe("2 agent runs are still live: 1 running, 1 queued.");
  expect(detail).toBe(
    [
      "codex on TASK-1 (running)\ncodex on TASK-1 (queued)",
      "Stop and quit: each running process is stopped and recorded as stopped. The queued run has not started: quitting cancels it before any process starts and records that cancellation.",
      "Keep them running and quit: each running process continues on its own, Ostrand stops watching it, its output is no longer captured, and it is recorded as unknown after quit. The queued run has not started: quitting cancels it before any process starts and records that cancellation.",
    ].join("\n\n"),
  );
  expect(buttons).toEqual(["Stop and quit", "Keep them running and quit", "Cancel"]);
  // On Windows the second button doesn't promise that the agents keep running.
  expect(describeQuitChoices([run("running")], "win32")).toMatchObject({
    message: "1 agent run is still running.",
    buttons: ["Stop and quit", "Quit without stopping them", "Cancel"],
  });
  // The same object three times is enough, because the test looks at how the runs are counted.
  const queued = describeQuitChoices(Array(3).fill(run("queued")), "linux");
  expect(queued.message).toBe("3 agent runs are still queued.");
  expect(queued.detail).toContain(" The 3 queued runs have not started: ");
});
