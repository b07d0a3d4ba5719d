import { expect, test } from "vitest";
import {
  neverStarted,
  runDurationText,
  runNeedsAttention,
  shownRunState,
  stopAcceptedNote,
  stopNoteText,
} from "./runTexts.js";
import { runRecord as run } from "./testing/runRecord.js";

test("describes the runs of an outdated list as last seen", () => {
  const waiting = run("a", { status: "queued", waitMessage: "No memory." });
  expect([runNeedsAttention(waiting), runNeedsAttention(run("a"))]).toEqual([true, false]);
  const failed = run("b", { status: "failed" });
  const stages = [undefined, "ended", "returned", "given", "merged"] as const;
  expect(stages.map((stage) => runNeedsAttention(failed, stage))).toEqual([
    ...[true, true],
    ...[false, false, false],
  ]);
  expect(shownRunState(waiting)).toEqual({ label: "Queued", mark: "waiting", tone: "pending" });
  expect(shownRunState(run("a", { status: "running" }), false)).toEqual({
    label: "Last seen: Running",
    mark: "waiting",
    tone: "neutral",
  });
});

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
  const killed = run("a", { status: "killed", exitCode: null });
  const live = run("a", { status: "running" });
  const accepted = stopAcceptedNote(live);
  expect(stopNoteText(killed, accepted)).toMatch(/cancelled before any process started/);
  expect(stopNoteText({ ...killed, pid: 7 }, accepted)).toMatch(/the process stopped/);
  expect(stopNoteText(live, accepted)).toBe(accepted);
  const left = run("a", { leftProcesses: [{ pid: 7, name: "node" }] });
  expect(stopNoteText(run("a"), stopAcceptedNote(left))).toMatch(/left running was ended/);
  expect([neverStarted(killed), neverStarted({ ...killed, tail: "x" })]).toEqual([true, false]);
  // Its log says why.
  expect(neverStarted({ ...killed, logBytes: 900, couldNotStart: true })).toBe(true);
});
