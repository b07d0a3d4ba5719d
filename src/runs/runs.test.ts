/*
 * Pins down how run records are judged, worded, merged, filtered and summed up for the icon. The
 * tests build records with one fixture, an exited run observed at 5000 ms, and override just the
 * fields a case depends on. They pass plain values to the functions and supply the current time as
 * an argument where it matters, so no clock or bridge is stubbed.
 */
import { expect, test } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import {
  filterRuns,
  isRunRecordShape,
  liveFirst,
  mergeRunRecord,
  mergeRunRecords,
  type RunListView,
  runListFresh,
  runsForBoard,
} from "./runRecords.js";
import { runIcon, runIconUnreadable } from "./runSummary.js";
import {
  neverStarted,
  runDurationText,
  runNeedsAttention,
  shownRunState,
  stopAcceptedNote,
  stopNoteText,
} from "./runTexts.js";
import { runRecord as run } from "./testing/runRecord.js";

const idsOf = (runs: readonly RunRecord[]) => runs.map(({ runId }) => runId).join(" ");

test("describes the runs of an outdated list as last seen", () => {
  // A queued run with a wait message needs attention, while the fixture's successful run doesn't.
  const waiting = run("a", { status: "queued", waitMessage: "No memory." });
  expect([runNeedsAttention(waiting), runNeedsAttention(run("a"))]).toEqual([true, false]);
  const failed = run("b", { status: "failed" });
  // A failed run stops needing attention once its task has moved on: no stage and "ended" still
  // give true, the other three false.
  const stages = [undefined, "ended", "returned", "given", "merged"] as const;
  expect(stages.map((stage) => runNeedsAttention(failed, stage))).toEqual([
    ...[true, true],
    ...[false, false, false],
  ]);
  expect(shownRunState(waiting)).toEqual({ label: "Queued", mark: "waiting", tone: "pending" });
  // The second argument says whether the list is current. With false the label turns into "Last
  // seen" and the tone goes neutral, so an old state isn't presented as the present one.
  expect(shownRunState(run("a", { status: "running" }), false)).toEqual({
    label: "Last seen: Running",
    mark: "waiting",
    tone: "neutral",
  });
});

// Minutes start at 90 seconds, not 60, and never roll over into hours: 3725 is 62 × 60 + 5. A
// start in the future counts as zero.
test.each([
  [89, "89s"],
  [90, "1m 30s"],
  [3725, "62m 5s"],
  [-5, "0s"],
  [Number.NaN, "—"],
])("shows %d seconds as %j", (seconds, text) => {
  const record = run("a", { status: "running" });
  expect(runDurationText(record, Date.parse(record.startedAt) + seconds * 1000)).toBe(text);
});

test("updates the note about a stop with its result", () => {
  // The fixture has no pid, so this run was killed before it had a process. Adding pid 7 below
  // changes the wording.
  const killed = run("a", { status: "killed", exitCode: null });
  const live = run("a", { status: "running" });
  const accepted = stopAcceptedNote(live);
  expect(stopNoteText(killed, accepted)).toMatch(/cancelled before any process started/);
  expect(stopNoteText({ ...killed, pid: 7 }, accepted)).toMatch(/the process stopped/);
  expect(stopNoteText(live, accepted)).toBe(accepted);
  // This run has ended but left a process behind. The note changes once the record no longer lists
  // that process.
  const left = run("a", { leftProcesses: [{ pid: 7, name: "node" }] });
  expect(stopNoteText(run("a"), stopAcceptedNote(left))).toMatch(/left running was ended/);
  expect([neverStarted(killed), neverStarted({ ...killed, tail: "x" })]).toEqual([true, false]);
  // Its log says why.
  expect(neverStarted({ ...killed, logBytes: 900, couldNotStart: true })).toBe(true);
});

test("keeps a run that changed after the list was requested", () => {
  // "early" takes the listed state, "late" keeps the held one because it is in the set, and "gone"
  // is dropped because it is neither listed nor newer.
  const held = [
    run("early", { status: "running" }),
    run("late", { status: "killed" }),
    run("gone"),
  ];
  const listed = [run("early"), run("late", { status: "running" })];
  const newer = new Set(["late"]);
  expect(mergeRunRecords(listed, held, newer).map(({ status }) => status)).toEqual([
    "exited",
    "killed",
  ]);
});

test("keeps the newer of two records of the same run", () => {
  const held = [run("a"), run("b")];
  // Observed at 3000, before the held 5000, so the record is ignored. The one from 7000 replaces
  // it and moves to the end.
  expect(mergeRunRecord(held, run("a", { observedAtMs: 3000, exitCode: 1 }))).toEqual(held);
  const newer = run("a", { observedAtMs: 7000 });
  expect(mergeRunRecord(held, newer)).toEqual([held[1], newer]);
});

test("lists only the board's own runs, newest first", () => {
  const runs = [
    run("b"),
    run("a", { status: "running" }),
    run("new", { startedAt: "2026-03-02T10:00:00+00:00" }),
    run("other", { boardFolderPath: "/home/Op/board" }),
  ];
  // Slash direction, letter case and a trailing slash don't matter for a drive path. In the next
  // check case does matter, so "Op" and "op" are different folders. Runs that started together
  // keep their order.
  expect(idsOf(runsForBoard(runs, "c:/board"))).toBe("new b a");
  expect(idsOf(runsForBoard(runs, "/home/op/board/"))).toBe("");
  const packetsById = new Map([["TASK-0042", { title: "Mend" }]]);
  const nameOf = (agent: string) => (agent === "codex" ? "My bot" : agent);
  const found = (search: string, view: RunListView = "all") =>
    idsOf(filterRuns(runs, search, view, { packetsById, nameOf }));
  // The search is trimmed, ignores case and covers the task's title and the agent's shown name.
  // Matches stay in the order given.
  expect([found("", "active"), found(" MEND"), found("my bot"), found("kimi")]).toEqual([
    "a",
    "b a new other",
    "b a new other",
    "",
  ]);
  expect(idsOf(liveFirst(runs))).toBe("a b new other");
});

test("treats a list as current for ten seconds", () => {
  // The list was read at 5000, so 15,000 is the last current moment. A time before the read or a
  // failed read also makes it outdated.
  const isFresh = (now: number, error: string | null = null) => runListFresh(5000, error, now);
  expect([isFresh(15_000), isFresh(15_001), isFresh(4999), isFresh(6000, "EIO")]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect([run("a"), { runId: "", status: "", startedAt: "" }, null].map(isRunRecordShape)).toEqual([
    true,
    false,
    false,
  ]);
});

test("shows live runs and an unreadable list in the icon", () => {
  const icon = runIcon({ line: "2 runs", liveCount: 2, note: null, attention: false });
  expect(icon).toEqual({ badge: "2", label: "2 runs" });
  expect(runIconUnreadable(icon)).toEqual({
    badge: "2",
    label: "2 runs — Couldn't list your agent runs. Open Agent runs to check.",
  });
  // With no earlier icon there is no count to keep, so the badge becomes a warning mark.
  expect(runIconUnreadable(null).badge).toBe("!");
});
