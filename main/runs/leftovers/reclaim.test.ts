/*
 * Runs the clean-up against real sleeping processes and real folders, and checks three things side
 * by side: the returned outcome, the lines in the board's event file and whether the processes
 * have ended. A typical test makes a board and a base folder, records a process as the child of an
 * earlier run, calls applyReclaim and then looks at what is left. Since the processes are real,
 * their end has to be waited for, and a process that should survive gets time in which it could
 * have ended. The last two tests only compare values and stop nothing.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import type { ReclaimSurvey } from "../../../common/runs/leftovers.js";
import { hasExited } from "../../platform/processes.js";
import { fileError } from "../../platform/testing/fileHook.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeBoard } from "../../record/testing/boards.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import {
  ownRunId,
  recordRun,
  refuseSignals,
  startProcess,
  startSleeper,
} from "../testing/runProcesses.js";
import { surveyReclaim, withoutSettledLeftovers } from "./findLeftovers.js";
import { applyReclaim, reclaimedPids, startedAtBinding } from "./reclaim.js";

/**
 * The record under base is what makes the survey report the sleeper as a leftover. The child is
 * returned so that a test can compare its pid and see whether it has ended.
 */
async function leaveRun(base: string, runId: string) {
  const child = startSleeper();
  await recordRun(base, runId, child.pid);
  return child;
}

/**
 * A board without an event file counts as having no records. The text ends in a line break, so the
 * empty last piece has to be dropped before JSON.parse sees it.
 */
async function recordsOf(board: string): Promise<Record<string, unknown>[]> {
  const text = await readFile(path.join(board, ".tavrin", "events.jsonl"), "utf8").catch(() => "");
  return text
    .split("\n")
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}

test("a leftover run is stopped between its plan and its result on the record", async () => {
  const board = await makeBoard();
  const base = await makeFolder();
  const child = await leaveRun(base, ownRunId(1));
  // This one is never recorded under base, so it has to outlive the clean-up.
  const stranger = startSleeper();
  const survey = await surveyReclaim({ base });
  expect(survey.corvaneOrphans.map(({ pid }) => pid)).toEqual([child.pid]);

  const outcome = await applyReclaim({ boardFolderPath: board, base });
  expect(reclaimedPids(outcome)).toEqual([child.pid]);
  // The outcome goes by the process id, while this looks at the child object, which may learn of
  // the end a little later.
  await vi.waitUntil(() => hasExited(child));
  expect(hasExited(stranger)).toBe(false);
  expect(outcome.tempSweep.removed).toMatchObject([{ runId: ownRunId(1) }]);
  // The order matters: the plan has to stand before the result, and no third line may follow.
  const [plan, result, ...more] = await recordsOf(board);
  expect(plan).toMatchObject({
    id: outcome.planRecordId,
    state: "PLANNED",
    ownProcessesPlanned: [{ pid: child.pid, name: "sleep" }],
  });
  // The fourteen digits are the UTC time down to the second, the six hex digits come from three
  // random bytes.
  expect(plan?.id).toMatch(/^reclaim-\d{14}-[0-9a-f]{6}$/);
  expect(result).toMatchObject({
    state: "RECLAIMED",
    reclaimRecordId: plan?.id,
    ownProcessesKilled: [{ pid: child.pid, killed: true, refusedReason: null }],
  });
  expect(more).toEqual([]);

  // The first pass left neither a process nor a folder to reclaim, so the second one is a noop: it
  // has no plan id and the board keeps its two lines.
  const again = await applyReclaim({ boardFolderPath: board, base });
  expect([again.noop, again.planRecordId]).toEqual([true, undefined]);
  expect(await recordsOf(board)).toHaveLength(2);
});

test("a leftover that can't be ended isn't called stopped, and is offered again", async () => {
  const board = await makeBoard();
  const base = await makeFolder();
  const child = await leaveRun(base, ownRunId(1));
  // A failed stop is swallowed, and the process is first noted as killed. Only the check after the
  // wait of up to 2000 ms finds it alive and turns killed into false.
  refuseSignals();
  const { ownProcessesKilled } = await applyReclaim({ boardFolderPath: board, base });
  expect(ownProcessesKilled).toMatchObject([
    {
      pid: child.pid,
      killed: false,
      refusedReason: "it was asked to stop and is still running",
    },
  ]);
  expect((await recordsOf(board))[1]).toMatchObject({ ownProcessesKilled: [{ killed: false }] });
  // The failed stop must not cost the run its record, or no later survey could find the process.
  const { corvaneOrphans } = await surveyReclaim({ base });
  expect(corvaneOrphans.map(({ pid }) => pid)).toEqual([child.pid]);
});

test("a leftover is ended with its descendants, and another process with its id isn't", async () => {
  const board = await makeBoard();
  const base = await makeFolder();
  // The shell ignores TERM, and its children inherit that. setsid moves the first sleep into a
  // session of its own, so a signal to the shell's process group would miss it. The loop keeps the
  // shell itself running.
  const script = "trap '' TERM; setsid sleep 60 & while :; do sleep 0.1; done";
  const parent = startProcess("sh", ["-c", script]);
  await recordRun(base, ownRunId(1), parent.pid);
  // The pid recorded for this run isn't the survivor's, so the survivor can only be found through
  // the run id in its environment.
  const survivor = startProcess("sleep", ["60"], { CORVANE_RUN_ID: ownRunId(2) });
  await recordRun(base, ownRunId(2), 99999998);
  const stranger = startProcess("sleep", ["60"]);
  // The start mark doesn't fit the process that now has this pid, so the pid counts as reused and
  // the process has to be left alone.
  await recordRun(base, ownRunId(3), stranger.pid, { childStartMark: "before:1" });

  const { ownProcessesKilled } = await applyReclaim({ boardFolderPath: board, base });
  expect(ownProcessesKilled).toMatchObject([
    { pid: parent.pid, killed: true },
    { pid: survivor.pid, killed: true },
  ]);
  expect([hasExited(parent), hasExited(survivor), hasExited(stranger)]).toEqual([
    true,
    true,
    false,
  ]);
});

test("when the plan can't be recorded nothing is touched", async () => {
  const base = await makeFolder();
  const child = await leaveRun(base, ownRunId(1));
  // A plain folder isn't a board, so appending the plan rejects before any step of the clean-up is
  // reached.
  const noBoard = await makeFolder();
  await expect(applyReclaim({ boardFolderPath: noBoard, base })).rejects.toThrow("isn't a board");
  // A signal sent by mistake would need a moment to show its effect.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(hasExited(child)).toBe(false);
});

test("nothing is done when the head records can't be updated after the plan", async () => {
  expectMessages("the board's head record couldn't be updated (EIO)");
  const board = await makeBoard();
  const base = await makeFolder();
  const child = await leaveRun(base, ownRunId(1));
  // Only the rename for the head record fails. The plan's line still gets into the event file, and
  // applyReclaim returns with notActed before it stops or removes anything.
  const effects = hookedEffects(({ name, file }) => {
    if (name === "rename" && file.endsWith("events.head.json")) throw fileError("EIO");
  });
  const outcome = await applyReclaim({ boardFolderPath: board, base, effects });
  expect(outcome).toMatchObject({
    noop: false,
    notActed: expect.stringMatching(
      /^The plan is recorded, but .* \(EIO\), so the board needs Repair/,
    ),
    ownProcessesKilled: [],
    tempSweep: { removed: [] },
  });
  expect(await recordsOf(board)).toMatchObject([{ id: outcome.planRecordId, state: "PLANNED" }]);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(hasExited(child)).toBe(false);
});

test("another program's process is stopped only if exactly this one was approved", async () => {
  const board = await makeBoard();
  const base = await makeFolder();
  const [approved, reused, unbound] = [startSleeper(), startSleeper(), startSleeper()];
  // With a threshold of 0 hours, processes that were started just now can be reported too.
  const look = { base, idleHoursThreshold: 0 };
  const shown = (await surveyReclaim(look)).foreignOrphans.find(({ pid }) => pid === approved.pid);
  // The three sleepers differ only in their approval: one carries the start time that was shown,
  // one a time far outside the tolerance, one no time. The last pid isn't in the survey at all.
  // Outcomes keep the order of the approvals.
  const outcome = await applyReclaim({
    ...look,
    boardFolderPath: board,
    approvedForeignKills: [
      { pid: approved.pid, startedAt: shown?.startedAt ?? null },
      { pid: reused.pid, startedAt: "2026-01-01T00:00:00.000Z" },
      { pid: unbound.pid, startedAt: null },
      { pid: 99999999, startedAt: null },
    ],
  });
  // A process that was stopped has no refusedReason, so the empty text in first place stands for
  // success.
  const refusals = outcome.approvedForeignOutcomes.map(({ refusedReason = "" }) => refusedReason);
  expect(refusals).toEqual([
    "",
    expect.stringMatching(/The pid was reused; refusing\.$/),
    expect.stringMatching(/cannot be bound to a process; refusing\.$/),
    expect.stringMatching(/^pid 99999999 is no longer reported as a foreign orphan/),
  ]);
  await vi.waitUntil(() => hasExited(approved));
  expect([hasExited(reused), hasExited(unbound)]).toEqual([false, false]);
});

// Outside Windows, 2000 ms apart still holds and 2001 ms doesn't; on win32 a single millisecond is
// too much. Two nulls are equal but still unreadable, because null is checked before equality.
test.each([
  ["linux", "2026-01-01T00:00:00.000Z", "2026-01-01T00:00:02.000Z", "holds"],
  ["linux", "2026-01-01T00:00:00.000Z", "2026-01-01T00:00:02.001Z", "different-process"],
  ["win32", "2026-01-01T00:00:00.000Z", "2026-01-01T00:00:00.001Z", "different-process"],
  ["win32", null, null, "unreadable"],
])("on %s %s and %s: %s", (platform, now, bound, answer) => {
  expect(startedAtBinding(now, bound, platform)).toBe(answer);
});

test("what was stopped or has ended isn't offered again", async () => {
  // The foreign processes are those of the machine that runs the test, so there may be none. Then
  // first is undefined, 0 takes the place of its pid, and the comparisons below still hold.
  const survey = await surveyReclaim({ base: await makeFolder(), idleHoursThreshold: 0 });
  const [first, ...rest] = survey.foreignOrphans;
  const settle = (isAlive: () => boolean, ...pids: number[]): ReclaimSurvey =>
    withoutSettledLeftovers(survey, { reclaimedPids: new Set(pids), isAlive });
  // toBe asks for the very same object: a survey from which nothing has to be dropped isn't
  // copied.
  expect(settle(() => true)).toBe(survey);
  expect(settle(() => true, first?.pid ?? 0).foreignOrphans).toEqual(rest);
  expect(settle(() => false).foreignOrphans).toEqual([]);
});
