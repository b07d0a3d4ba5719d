/*
 * Tests the pure functions that merge, filter and order lists of runs and judge how current a list
 * is. Most expectations compare run ids joined in order, so they check selection and sorting
 * together.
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
import { runRecord as run } from "./testing/runRecord.js";

const idsOf = (runs: readonly RunRecord[]) => runs.map(({ runId }) => runId).join(" ");

// "early" takes the listed status, "late" keeps the held one because it is in `newer`, and "gone"
// disappears since neither the list nor `newer` has it.
test("keeps a run that changed after the list was requested", () => {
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
  // Observed before the held copy, so its exit code is ignored.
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
  expect(idsOf(runsForBoard(runs, "c:/board"))).toBe("new b a");
  // The trailing slash is no obstacle, but "op" and "Op" are different folders here.
  expect(idsOf(runsForBoard(runs, "/home/op/board/"))).toBe("");
  const packetsById = new Map([["TASK-0042", { title: "Mend" }]]);
  const nameOf = (agent: string) => (agent === "codex" ? "My bot" : agent);
  const found = (search: string, view: RunListView = "all") =>
    idsOf(filterRuns(runs, search, view, { packetsById, nameOf }));
  // The title and the agent's name match all four runs, as they share a task and an agent.
  expect([found("", "active"), found(" MEND"), found("my bot"), found("kimi")]).toEqual([
    "a",
    "b a new other",
    "b a new other",
    "",
  ]);
  expect(idsOf(liveFirst(runs))).toBe("a b new other");
});

test("treats a list as current for ten seconds", () => {
  const isFresh = (now: number, error: string | null = null) => runListFresh(5000, error, now);
  // Read at 5000, the list is still current at exactly 15000. A clock that stands before the
  // reading, or an error, makes it stale.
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
