/*
 * Tests the log of a run, first `RunLog` alone on real files and then inside started runs, whose
 * agents are small shell commands on a test board. In the latter, an empty `activeRuns` is the
 * sign that a run is over and its results can be checked.
 */
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { mkdir, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { listRuns } from "./runControls.js";
import { RunLog } from "./runLog.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { makeRunBoard, printReturn } from "./testing/runBoard.js";

// Linux offers this device, on which each write fails for lack of space. Elsewhere the test is
// skipped.
test.runIf(existsSync("/dev/full"))(
  "on a full disk the log loses the text and can still be closed",
  async () => {
    const log = new RunLog("/dev/full", "header");
    let waits = 0;
    // Up to 20 MB go in against a buffer of 4 MiB, so some write has to report that the disk is
    // too slow.
    for (let n = 0; n < 20; n += 1) {
      if (log.write("x".repeat(1_000_000))) continue;
      waits += 1;
      // The failure closes the stream, and `whenReady` must resolve then too, or this loop would
      // hang.
      await log.whenReady();
    }
    expect(waits).toBeGreaterThan(0);
    expect(await log.note("note")).toBe(false);
    await log.close("end");
    // A second close gets the promise of the first, and its text would be ignored.
    await log.close();
  },
);

test("a log past its limit keeps its beginning and its end, and says what is missing", async () => {
  const file = path.join(await makeFolder(), "run.log");
  const log = new RunLog(file, "header\n", { bytes: 1000, endBytes: 200, note: "[cut]" });
  const lines = Array.from({ length: 2000 }, (_, n) => `line ${n}\n`);
  for (const [n, line] of lines.entries()) {
    log.write(line);
    // The file is whole at any moment.
    if (n % 500 === 499) {
      // An empty note resolves only after the writes before it were handled, so the file can be
      // read now. At the first check, 4,397 bytes have been written, well past the limit.
      await log.note("");
      const text = readFileSync(file, "utf8");
      // Besides the beginning and the note, up to twice the 200 bytes of the end may be in the
      // file.
      expect(text.length).toBeLessThanOrEqual(1000 + "[cut]".length + 400);
      expect(
        text.endsWith(
          lines
            .slice(0, n + 1)
            .join("")
            .slice(-200),
        ),
      ).toBe(true);
    }
  }
  log.write("x".repeat(5000));
  await log.close("\n[exit 0]\n");
  const [beginning = "", end = ""] = readFileSync(file, "utf8").split("[cut]");
  expect(beginning).toBe(`header\n${lines.join("")}`.slice(0, 1000));
  // The closing text takes 10 of the 200 bytes kept for the end, which leaves at least 190 for the
  // x's.
  expect(end).toMatch(/^x{190,}\n\[exit 0\]\n$/);
});

test("a missing folder loses the log and nothing else", async () => {
  const log = new RunLog(path.join(await makeFolder(), "gone", "run.log"), "header");
  // Lost text counts as written, so the caller never waits for a log that can't exist.
  expect(log.write("text")).toBe(true);
  await log.whenReady();
  expect(await log.note("note")).toBe(false);
  await log.close("end");
});

test("pruning keeps the log of a run that hasn't printed yet, and with it the return", async () => {
  const { agent, dispatch, at, machine } = await makeRunBoard();
  await agent("codex", `while [ ! -e "${machine}/go" ]; do sleep 0.05; done; ${printReturn()}`);
  await agent("kimi", "true");
  const silent = await startRun(await dispatch("codex"));
  // The header must be on disk before the file is dated back, as a later write would make it new
  // again.
  await vi.waitUntil(() => statSync(silent.logPath).size > 0);
  const old = new Date(Date.now() - 1_000_000);
  await utimes(silent.logPath, old, old);
  const logs = at(".tavrin", "runs");
  // With the silent run's log there are 205, five over the limit. The five oldest are that log and
  // the four dated back here. Four are deleted, 201 stay, and the log of the next run makes 202.
  for (let n = 0; n < 204; n += 1) await writeFile(path.join(logs, `old-${n}.log`), "");
  for (const n of [0, 1, 2, 3]) await utimes(path.join(logs, `old-${n}.log`), old, old);

  await startRun(await dispatch("kimi"));
  const left = readdirSync(logs);
  expect(left).toHaveLength(202);
  expect(left).toContain(path.basename(silent.logPath));
  // The agent's loop only asks whether the path exists, so a folder ends it as well as a file.
  await mkdir(path.join(machine, "go"));
  await vi.waitUntil(() => activeRuns.size === 0);
  expect(listRuns().find(({ runId }) => runId === silent.runId)?.returnLane).toBe("log-fallback");
});

test("200 MB of output arrive whole while memory stays flat and other work goes on", async () => {
  const { agent, dispatch } = await makeRunBoard();
  await agent("codex", "yes 0123456789 | head -c 200000000");
  const held = () => process.memoryUsage().rss / 1_000_000;
  const before = held();
  let [mostHeld, longestWait, lastLook] = [0, 0, performance.now()];
  const run = await startRun(await dispatch());
  while (activeRuns.size > 0) {
    // Any delay far beyond these 5 ms means that the event loop was blocked, which `longestWait`
    // records.
    await new Promise((resolve) => setTimeout(resolve, 5));
    mostHeld = Math.max(mostHeld, held() - before);
    longestWait = Math.max(longestWait, performance.now() - lastLook);
    lastLook = performance.now();
  }
  // The supervisor's own share is the header up to and including its blank line, plus the exit
  // note.
  const ownText = readFileSync(run.logPath).indexOf("\n\n") + 2 + "\n[exit 0]\n".length;
  expect(statSync(run.logPath).size).toBe(200_000_000 + ownText);
  expect(mostHeld).toBeLessThan(150);
  expect(longestWait).toBeLessThan(1500);
});

test("a slow disk isn't mistaken for a program that keeps the output open", async () => {
  const { agent, dispatch } = await makeRunBoard();
  // As much output as can still wait in the pipe when the agent has ended.
  await agent("codex", "yes | head -c 200000; echo last");
  // By then, the output has been open for longer than the limit for other programs.
  const ready = new Promise<void>((resolve) => setTimeout(resolve, 2500));
  // Every write asks for a pause, but all pauses share one promise. Once it has resolved, the
  // remaining output is read without further delay.
  const slowDisk = [
    vi.spyOn(RunLog.prototype, "write").mockReturnValue(false),
    vi.spyOn(RunLog.prototype, "whenReady").mockReturnValue(ready),
  ];
  await startRun(await dispatch());
  await vi.waitUntil(() => activeRuns.size === 0);
  for (const method of slowDisk) method.mockRestore();
  expect(listRuns()[0]).toMatchObject({
    childBytes: 200_005,
    tail: expect.stringMatching(/\nlast\n$/),
  });
});
