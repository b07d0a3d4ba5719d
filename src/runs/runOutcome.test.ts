/*
 * Pins down the words used for a run's end: the headline, the shorter last-run text, the failure
 * hint and the one-line summary of several runs. The cases start from a record that exited without
 * a return and override only the fields that decide the wording. The texts are compared literally,
 * so rewording one in the source breaks its row here. The last test covers the order in which runs
 * are grouped by task.
 */
import { expect, test } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { consoleRuns, runConsoleSummary } from "./railRuns.js";
import { runFailureHint } from "./runFailureHint.js";
import { lastRunText, runOutcome } from "./runOutcome.js";
import { runsByTask } from "./runRecords.js";
import { runRecord } from "./testing/runRecord.js";

/**
 * Meets the whole condition of neverStarted: no pid, no exit code, a blank tail and no log bytes.
 * One of these filled in would turn "was never started" into "The run failed".
 */
const NEVER: Partial<RunRecord> = { pid: null, exitCode: null, tail: "", logBytes: null };
/**
 * The pid alone makes this run count as started. The empty line in the tail shows that blank lines
 * are dropped, hence "one\ntwo" below.
 */
const STARTED: Partial<RunRecord> = { pid: 7, exitCode: null, tail: "one\n\ntwo" };

// An undefined tail means the outcome has none, as for a running or returned run. An empty one
// belongs to a run that never started. A recorded reason replaces the closing words of the
// headline, so exit code 2 without a reason points to the log instead.
test.each<[Partial<RunRecord>, string | undefined, string | undefined]>([
  [{ status: "running" }, undefined, undefined],
  [
    { returnLane: "agent-direct" },
    "Returned — codex's return is on the record. Review it on this card.",
    undefined,
  ],
  [
    { ...STARTED, status: "failed", failureReason: "spawn ENOENT" },
    "The run failed — spawn ENOENT",
    "one\ntwo",
  ],
  [
    { ...STARTED, status: "failed", exitCode: 2 },
    "The run failed (exit 2). The last lines of its log are below.",
    "one\ntwo",
  ],
  [
    { ...NEVER, status: "failed", failureReason: "spawn ENOENT" },
    "codex was never started — spawn ENOENT",
    "",
  ],
  [
    { ...NEVER, status: "failed" },
    "codex was never started, and no reason was recorded. Nothing ran and nothing was changed.",
    "",
  ],
  [
    { ...NEVER, status: "killed" },
    "codex never started. Nothing was spawned and nothing was changed.",
    "",
  ],
  [
    { ...STARTED, status: "killed", failureReason: "TOKEN=abcdefghij" },
    "The run was stopped before it finished — TOKEN=[REDACTED]",
    "one\ntwo",
  ],
])("describes the end of %j as: %s", (changes, headline, tail) => {
  const outcome = runOutcome(runRecord("a", changes), "codex");
  expect([outcome.headline, outcome.tail]).toEqual([headline, tail]);
});

/**
 * The verdict runs on to a second line that has no key, which makes the return recognisable but
 * not readable.
 */
const SIGNAL = "TAVRIN_SIGNAL:\ntask=TASK-0042\nstate=RETURNED\nverdict=Sorted\nthe list";

// What counts is whether the signal closes the output. Words after a closed fence rule it out,
// while a short paragraph after an unfenced signal doesn't. Mentioning the name in a sentence
// isn't enough.
test.each([
  ["a verdict over two lines", `Done.\n\`\`\`text\n${SIGNAL}\n\`\`\`\n`, true],
  ["no fence", `${SIGNAL}\n\nThat was it.\n`, true],
  ["the dot of its window", `● ${SIGNAL}\n`, true],
  ["words behind it", `\`\`\`text\n${SIGNAL}\n\`\`\`\nI go on.\n`, false],
  ["only its name", "I can't write the TAVRIN_SIGNAL: it is closed.\n", false],
])("an agent ended with a return that can't be read: %s", (_, words, isTold) => {
  const { headline } = runOutcome(runRecord("a", { words }), "codex");
  expect(headline?.includes("a return that Ostrand can’t read")).toBe(isTold);
  // Once a return is on the record, the same words no longer matter, because runOutcome looks at
  // returnLane before it asks why a return is missing.
  const read = runRecord("a", { words, returnLane: "log-fallback" });
  expect(runOutcome(read, "codex").kind).toBe("returned");
});

// The sandbox text comes from missingReturnReason, which runOutcome consults only for an exited
// run without a returnLane. There it takes precedence over an unreadable return, as the second
// case shows.
test("a forbidden sandbox is told only of a run that ended by itself without a return", () => {
  const isTold = (changes: Partial<RunRecord>) =>
    runOutcome(runRecord("a", changes), "codex").headline?.startsWith("This computer forbids");
  const sandboxForbidden = true;
  expect(isTold({ sandboxForbidden })).toBe(true);
  expect(isTold({ sandboxForbidden, words: `\`\`\`text\n${SIGNAL}\n\`\`\`\n` })).toBe(true);
  expect(isTold({})).toBe(false);
  expect(isTold({ sandboxForbidden, returnLane: "log-fallback" })).toBe(false);
  expect(isTold({ sandboxForbidden, status: "killed" })).toBe(false);
});

// The reason is stored without a full stop, and endSentence supplies it.
test("the last run is told in whole sentences", () => {
  const failureReason = "codex was not found on PATH";
  const missing = runRecord("a", { ...NEVER, status: "failed", failureReason });
  expect(lastRunText(missing, "Codex")).toBe(`Codex was never started. ${failureReason}.`);
});

// Colour codes before the error don't hide it, but a phrase split over two lines isn't matched. A
// stopped run or one that returned gets no hint, even if its output contains a telling word.
test.each<[Partial<RunRecord>, RegExp | null]>([
  [{ tail: "\u001b[31mError: 401 Unauthorized" }, /authentication failure/],
  [{ tail: "the token has now\nexpired" }, null],
  [{ tail: "sh: codex: command not found" }, /executable could not be found/],
  [{ status: "killed", tail: "Unauthorized" }, null],
  [{ status: "exited", returnLane: "log-fallback", tail: "Handles ENOENT" }, null],
])("the hint for %j", (changes, hint) => {
  const text = runFailureHint(runRecord("a", changes));
  if (hint) expect(text).toMatch(hint);
  else expect(text).toBeNull();
});

test("all runs in one line", () => {
  // One minute after the fixture's start, so default runs show 60s and those started at `later`
  // show 30s.
  const now = Date.parse("2026-03-02T09:01:00.000Z");
  const summaryOf = (...runs: RunRecord[]) => runConsoleSummary(consoleRuns(runs), now, (id) => id);
  const later = "2026-03-02T09:00:30.000Z";
  const queued = runRecord("b", { status: "queued", agent: "claude", startedAt: later });
  expect(summaryOf()).toBeNull();
  // The ended run isn't counted beside queued ones. Of the two that wait, the newer leads the line
  // with its agent and its age.
  expect(summaryOf(runRecord("0"), queued, runRecord("a", { status: "queued" }))).toMatchObject({
    line: "2 runs · claude · 30s",
    note: "TASK-0042 · Queued",
    canStop: false,
  });
  // A running run leads even though the queued one is newer, and the note then leaves out the
  // status.
  expect(summaryOf(queued, runRecord("a", { status: "running" }))).toMatchObject({
    line: "2 runs · codex · 60s",
    note: "TASK-0042",
    canStop: true,
  });
  // Without `as const` the status would widen to string and no longer fit RunRecord.
  const kept = { historical: true, status: "running-from-before" } as const;
  expect(summaryOf(runRecord("a", kept), runRecord("b", { historical: true }))).toMatchObject({
    line: "1 run · codex · 60s",
    note: "TASK-0042 · Still running from before",
    canStop: true,
  });
  const noteOf = (changes: Partial<RunRecord>) => summaryOf(runRecord("a", changes))?.note;
  expect(noteOf({ returnLane: "agent-direct" })).toBe("TASK-0042 · Last run returned");
  expect(noteOf({})).toBe("TASK-0042 · No return recorded");
  const markOf = (changes: Partial<RunRecord>) => summaryOf(runRecord("a", changes))?.mark;
  // The status is exited both times, and only the recorded return separates done from caution.
  expect([markOf({ returnLane: "agent-direct" }), markOf({})]).toEqual(["done", "caution"]);
  expect(noteOf({ ...STARTED, status: "failed", failureReason: "ENOENT" })).toBe(
    "TASK-0042 · Failed — ENOENT",
  );
  expect(noteOf({ ...NEVER, status: "killed" })).toBe("TASK-0042 · Never started");
});

test("puts a live run first, even if the clock was set back since the one before it", () => {
  const later = { startedAt: "2026-03-02T10:00:00.000Z" };
  // The live run stands last among those of its task, as after a clock change. runsByTask doesn't
  // sort by time: it moves live runs to the front and otherwise keeps this order.
  const newestFirst = [
    ...[runRecord("a", later), runRecord("b"), runRecord("c", { status: "running" })],
    runRecord("d", { taskId: "TASK-1" }),
  ];
  const ids = [...runsByTask(newestFirst).values()].map((runs) => runs.map(({ runId }) => runId));
  expect(ids).toEqual([["c", "a", "b"], ["d"]]);
});
