/*
 * Checks the life of a run's temporary folder on a real file system: it is created with a marker,
 * the started process is added to the marker, and the folder is removed by its run or later by the
 * sweep. The sweep is tested with folders made by hand, whose markers and ages stand for different
 * kinds of leftovers. Planning and sweeping get the same base and the same time, so their answers
 * can be compared exactly.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { runProgramSync, startProgram } from "../../platform/processes.js";
import { ownBootedAtMs } from "../../platform/processFacts.js";
import { processStartMark } from "../../platform/processTable.js";
import { startedRun } from "../testing/runProcesses.js";
import {
  createRunTempDir,
  dirSizeBytes,
  planRunTempSweep,
  registerRunChild,
  removeRunTempDir,
  runTempDirs,
  sweepRunTempDirs,
  tempRoot,
} from "./runTempLifecycle.js";

/**
 * Set anew before each test; leaveFolder reads it, so it can only be called from within a test.
 */
let base: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "ostrand-temp-"));
});

afterEach(() => rmSync(base, { recursive: true, force: true }));

const HOUR = 3_600_000;
/**
 * Folder ages and the sweep both count from this one instant, so the minutes in the expected
 * reasons are exact however long the tests take.
 */
const now = Date.now();
/** The id of a process that has certainly ended. */
const gonePid = Number(
  runProgramSync(process.execPath, ["-p", "process.pid"], { timeLimitMs: 10_000 }).stdout.text,
);

/**
 * With null the folder gets no marker. Otherwise the given members replace the defaults, whose
 * owner has ended, so an empty object already describes an abandoned folder.
 */
function leaveFolder(name: string, marker: Record<string, unknown> | null, ageMs = 0): void {
  const folder = join(tempRoot(base), name);
  mkdirSync(folder, { recursive: true });
  if (marker) {
    const whole = { v: 1, runId: name, ownerPid: gonePid, ownerBootedAtMs: 1, createdAt: "x" };
    writeFileSync(join(folder, ".cv-run.json"), JSON.stringify({ ...whole, ...marker }));
  }
  // This comes last, because writing the marker would set the folder's modification time to the
  // present again.
  const modified = new Date(now - ageMs);
  utimesSync(folder, modified, modified);
}

test("the marker names the owner first and the process with its launch later", async () => {
  const folder = await createRunTempDir(startedRun("run-1", 4711), base);
  // Reads the file at each call, since registering the process changes it.
  const marker = () => JSON.parse(readFileSync(join(folder, ".cv-run.json"), "utf8"));
  expect(marker()).toMatchObject({ v: 1, runId: "run-1", ownerPid: process.pid });
  const launch = { file: "/bin/agent", args: ["-p", "go"], commandLine: null };
  expect(await registerRunChild(startedRun("run-1", 4711), launch, base)).toBe(true);
  expect(marker()).toMatchObject({ ownerPid: process.pid, childPid: 4711, launch });
  expect(await removeRunTempDir("run-1", base)).toBe(true);
  expect(await registerRunChild(startedRun("run-1", 4711), launch, base)).toBe(false);
});

test("a folder that another account could have filled is neither read nor used", async () => {
  const opened = await createRunTempDir(startedRun("run-1", 4711), base);
  // As `chmod -R g+w` does it.
  for (const folder of [tempRoot(base), opened]) chmodSync(folder, 0o770);
  // Registering has to read the marker first, so its false shows that the folder was passed over.
  const isRead = () => registerRunChild(startedRun("run-1", 4711), null, base);
  expect([await isRead(), await runTempDirs(base)]).toEqual([false, []]);
  // Creating another run's folder sets the root back to 0700, but run-1's own folder stays open to
  // the group. It is still ignored, and its name stays taken, hence EEXIST.
  const next = await createRunTempDir(startedRun("run-2", 4711), base);
  expect(statSync(tempRoot(base)).mode & 0o777).toBe(0o700);
  expect([await isRead(), await runTempDirs(base)]).toEqual([false, [next]]);
  await expect(createRunTempDir(startedRun("run-1", 4711), base)).rejects.toThrow("EEXIST");
});

test("a run id can't lead out of the folder", async () => {
  // A parent folder, a separator, a blank and a name of 201 characters: creating rejects, while
  // removing just answers false.
  for (const runId of ["..", "a/b", " ", "x".repeat(201)]) {
    await expect(createRunTempDir(startedRun(runId, 4711), base)).rejects.toThrow(
      /^run temp dir: runId /,
    );
    expect(await removeRunTempDir(runId, base)).toBe(false);
  }
});

test("the sweep removes what nobody owns any more, and says why it spares the rest", async () => {
  const booted = ownBootedAtMs();
  const own = { ownerPid: process.pid };
  const agent = startProgram("sleep", ["60"]);
  // Ends the agent even if an expectation fails.
  onTestFinished(() => void agent.kill("SIGKILL"));
  const childPid = agent.pid ?? 0;
  const childStartMark = await processStartMark(childPid);
  // Without a marker only the age decides: 23 hours are 1380 minutes and within the grace of 24
  // hours, 25 hours are past it.
  leaveFolder("1-fresh", null, 23 * HOUR);
  leaveFolder("2-old", null, 25 * HOUR);
  // A marker with another version counts as unreadable, so the folder is judged by its age.
  leaveFolder("3-other-version", { v: 2 });
  // The pid is the same in both folders, so the boot time decides: 4000 ms apart is still this
  // instance, 9000 ms is an earlier one.
  leaveFolder("4-own", { ...own, ownerBootedAtMs: booted - 4000 });
  leaveFolder("5-own-earlier", { ...own, ownerBootedAtMs: booted - 9000 });
  leaveFolder("6-gone", {});
  // A running agent protects its folder although the owner is gone and the 24 hours have passed.
  leaveFolder("7-kept-agent", { childPid, childStartMark }, 25 * HOUR);
  // The same living pid with a start mark that doesn't fit is another process and protects
  // nothing.
  leaveFolder("8-reused-id", { childPid, childStartMark: "before:1" });
  // The parent process is alive but isn't this instance. Its folder is spared after one hour and
  // removed after 30, when the pid has probably been reused.
  leaveFolder("9-other", { ownerPid: process.ppid }, HOUR);
  leaveFolder("a-other-old", { ownerPid: process.ppid }, 30 * HOUR);
  // A plain file in the root is no run folder and must not show up among the ten entries.
  writeFileSync(join(tempRoot(base), "a-file"), "");

  const { entries } = await planRunTempSweep(base, { now });
  // Sorted by path, the entries follow the order in which the folders were made above.
  const reasons = entries
    .toSorted((one, other) => (one.path < other.path ? -1 : 1))
    .map((entry) => [entry.wouldRemove, entry.reason]);
  expect(reasons).toEqual([
    [false, "no readable marker but only 1380m old — a run may be creating it right now"],
    [true, "no readable marker, 25h old (grace 24h)"],
    [false, "no readable marker but only 0m old — a run may be creating it right now"],
    [false, "owned by this running Ostrand instance"],
    [
      true,
      expect.stringContaining(`owner pid ${process.pid} is this process from a previous boot`),
    ],
    [true, `owner pid ${gonePid} is gone`],
    [false, `agent pid ${childPid} is still running (1500m old)`],
    [true, `owner pid ${gonePid} is gone`],
    [false, `owner pid ${process.ppid} is still alive (60m old) — may be another Ostrand instance`],
    [
      true,
      `owner pid ${process.ppid} is alive but the directory is 30h old — past the 24h reuse grace`,
    ],
  ]);

  // The sweep has to remove just what the plan announced, in the same order and with the same
  // total size.
  const planned = entries.filter((entry) => entry.wouldRemove);
  const swept = await sweepRunTempDirs(base, { now });
  expect(swept.removed.map((entry) => entry.path)).toEqual(planned.map((entry) => entry.path));
  expect(swept.reclaimedBytes).toBe(planned.reduce((sum, one) => sum + (one.sizeBytes ?? 0), 0));
  // Five of the ten were removed; the fresh one, the other version, the own one, the agent's and
  // the recent one of the parent remain.
  expect((await planRunTempSweep(base, { now })).entries).toHaveLength(5);
});

test("a huge folder is measured up to a bound", async () => {
  for (const name of ["a", "b", "c"]) writeFileSync(join(base, name), "1234567890");
  expect(await dirSizeBytes(base)).toBe(30);
  // The bound isn't an exact cut: with 1, two of the three files of ten bytes are still counted.
  expect(await dirSizeBytes(base, 1)).toBe(20);
});
