/*
 * Checks what survives when runs are saved to a board's folder and read back. Each test gets a
 * temporary board of its own and fills it through `saveRun`, or writes files by hand where
 * `saveRun` would never produce such content. The reading side then has to correct or skip what it
 * finds.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { byNewestRun, type RunRecord } from "../../common/runs/runs.js";
import { newestRunId, readRunHistory, saveRun } from "./runHistory.js";
import { createRunRecord } from "./runRecords.js";

let board: string;

beforeEach(() => {
  board = mkdtempSync(join(tmpdir(), "ostrand-history-"));
  // Tests create `runs` and `run-history` beneath this folder without `recursive`, which would
  // throw if the parent were missing.
  mkdirSync(join(board, ".tavrin"));
});

afterEach(() => rmSync(board, { recursive: true, force: true }));

/**
 * The defaults pass validation, so a test that changes one field knows why a file is refused. The
 * process id, `tempDir`, `waitMessage` and foreign `logPath` are there to be replaced on reading.
 */
function finishedRun(runId: string, changes: Partial<RunRecord> = {}): RunRecord {
  return {
    runId,
    taskId: "TASK-0001",
    agent: "codex",
    mode: "execute",
    boardFolderPath: board,
    workspace: "/copy",
    logPath: "/somewhere/else.log",
    logBytes: null,
    lastWriteAgeSec: null,
    observedAtMs: 1,
    childBytes: 12,
    pid: 4711,
    status: "exited",
    exitCode: 0,
    startedAt: "2026-12-21T10:00:00.000Z",
    endedAt: "2026-12-21T10:05:00.000Z",
    returnLane: "log-fallback",
    tail: "done",
    words: "I did it.",
    waitMessage: "Preparing agent process",
    failureReason: null,
    tempDir: "/tmp/x",
    ...changes,
  };
}

const historyFile = (name: string) => join(board, ".tavrin", "run-history", `${name}.run.json`);
const listed = async () => (await readRunHistory(board)).map((run) => run.runId);

test("a stored run never claims to have a process", async () => {
  mkdirSync(join(board, ".tavrin", "runs"));
  writeFileSync(join(board, ".tavrin", "runs", "run-1.log"), "12345");
  await saveRun(finishedRun("run-1", { taskId: "TASK-7-B" }));
  const [run] = await readRunHistory(board);
  expect(run).toMatchObject({
    taskId: "TASK-7-B",
    words: "I did it.",
    historical: true,
    pid: null,
    waitMessage: null,
    tempDir: null,
    logPath: join(board, ".tavrin", "runs", "run-1.log"),
    logBytes: 5,
    returnLane: "log-fallback",
  });
  // The age is clamped at zero, since a file's time can lie slightly ahead of the clock that is
  // read later.
  expect(run?.lastWriteAgeSec).toBeGreaterThanOrEqual(0);
});

test("the id of a run follows that of the board's run before, also after the clock was set back", async () => {
  // This id starts with a time one day ahead, as if the clock had been set back by a day since
  // that run.
  const before = `${(Date.now() + 86_400_000).toString(36)}-aaaaaa-TASK-0001-codex`;
  await saveRun(finishedRun(before));
  const newest = await newestRunId(board);
  expect(newest).toBe(before);
  const input = { ...finishedRun(""), packetPath: "/p", handoffPath: "/h" };
  // Both records get the same predecessor, yet the second must still sort as newer than the first.
  const runs = [1, 2].map(() => createRunRecord(input, "d-1", newest));
  expect([finishedRun(before), ...runs].sort(byNewestRun).map(({ runId }) => runId)).toEqual([
    runs[1]?.runId,
    runs[0]?.runId,
    before,
  ]);
});

test("a later save replaces the first, also for a list that was already read", async () => {
  await saveRun(finishedRun("run-1", { status: "killed" }));
  // This read also fills the cache. The next save must outdate it even if the folder's
  // modification time looks unchanged.
  expect((await readRunHistory(board))[0]?.status).toBe("killed");
  await saveRun(finishedRun("run-1"));
  expect((await readRunHistory(board))[0]?.status).toBe("exited");
});

test("a run without an end was live when the application ended", async () => {
  mkdirSync(join(board, ".tavrin", "runs"));
  const log = `# Ostrand run run-1\n# agent=codex task=TASK-0001 cwd=/\n# exec=codex\n\nfirst\nlast\n`;
  writeFileSync(join(board, ".tavrin", "runs", "run-1.log"), log);
  // The stored tail is empty, so the expected text can only come from the log, without its header
  // lines.
  const begun = { status: "running", exitCode: null, endedAt: null, tail: "" } as const;
  await saveRun(finishedRun("run-1", begun));
  expect(await readRunHistory(board)).toMatchObject([
    { status: "unknown-after-quit", endedAt: null, pid: null, tail: "first\nlast\n" },
  ]);
});

test("what is badly named is never saved, and a deleted board stays deleted", async () => {
  // The slash fails the id pattern, and `saveRun` returns quietly before it creates any folder.
  await saveRun(finishedRun("../run-3"));
  expect(readdirSync(join(board, ".tavrin"))).toEqual([]);
  rmSync(board, { recursive: true });
  await expect(saveRun(finishedRun("run-4"))).rejects.toThrow("doesn't exist");
  await expect(readRunHistory("boards/mine")).rejects.toThrow(
    "Run history requires an absolute board path.",
  );
});

test("forged, foreign and damaged files are skipped, and the rest is listed", async () => {
  await saveRun(finishedRun("run-1"));
  const write = (name: string, changes: Partial<RunRecord>, version = 1) =>
    writeFileSync(
      historyFile(name),
      JSON.stringify({ version, run: { ...finishedRun(name), ...changes } }),
    );
  // The copy still holds the id `run-1`, which no longer matches its file name.
  cpSync(historyFile("run-1"), historyFile("renamed"));
  write("other-board", { boardFolderPath: "/boards/other" });
  // An end time is still set, and a live status with an end contradicts itself.
  write("claims-running", { status: "running" });
  write("exited-with-1", { exitCode: 1 });
  write("quit-with-0", { status: "unknown-after-quit" });
  write("bad-task", { taskId: "TASK-1; rm" });
  write("bad-time", { endedAt: "soon" });
  write("new-version", {}, 2);
  // The tail alone has 100,000 characters, so with the other fields the file exceeds the size
  // limit and isn't even read.
  write("too-long", { tail: "x".repeat(100_000) });
  writeFileSync(historyFile("torn"), '{"version":1,"run":{');
  expect(await listed()).toEqual(["run-1"]);
});

test("200 runs are kept and the 50 latest starts are shown", async () => {
  mkdirSync(join(board, ".tavrin", "run-history"));
  // Ids of three digits sort as text in the same order as by number, which pruning and listing
  // rely on.
  for (let n = 100; n < 300; n += 1) {
    const run = finishedRun(`run-${n}`, { startedAt: new Date(n * 1000).toISOString() });
    writeFileSync(historyFile(run.runId), JSON.stringify({ version: 1, run }));
  }
  // This makes 201 files, so only `run-100` falls outside the newest 200, and the given set
  // protects it.
  await saveRun(finishedRun("run-300"), new Set(["run-100"]));
  const names = readdirSync(join(board, ".tavrin", "run-history")).sort();
  // The oldest one is kept because it is still active.
  expect([names.length, names[0], names[1]]).toEqual([201, "run-100.run.json", "run-101.run.json"]);
  const runs = await listed();
  expect([runs.length, runs[0], runs[49]]).toEqual([50, "run-300", "run-251"]);
});
