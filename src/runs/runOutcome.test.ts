import { expect, test } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { latestRunByTask } from "./normalizedRun.js";
import { runFailureHint } from "./runFailureHint.js";
import { runOutcome } from "./runOutcome.js";
import { runConsoleSummary } from "./runSummary.js";
import { runRecord } from "./testing/runRecord.js";

const NEVER: Partial<RunRecord> = { pid: null, exitCode: null, tail: "", logBytes: null };
const STARTED: Partial<RunRecord> = { pid: 7, exitCode: null, tail: "one\n\ntwo" };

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
])("%j ended like this: %s", (changes, headline, tail) => {
  const outcome = runOutcome(runRecord("a", changes));
  expect([outcome.headline, outcome.tail]).toEqual([headline, tail]);
});

test.each<[Partial<RunRecord>, RegExp | null]>([
  [{ tail: "\u001b[31mError: 401 Unauthorized" }, /authentication failure/],
  [{ tail: "the token has now\nexpired" }, null],
  [{ tail: "sh: codex: command not found" }, /executable could not be found/],
  [{ status: "killed", tail: "Unauthorized" }, null],
])("the hint for %j", (changes, hint) => {
  const text = runFailureHint(runRecord("a", changes));
  if (hint) expect(text).toMatch(hint);
  else expect(text).toBeNull();
});

test("all runs in one line", () => {
  const now = Date.parse("2026-03-02T09:01:00.000Z");
  const lineOf = (...runs: RunRecord[]) => runConsoleSummary(runs, now)?.line;
  const later = "2026-03-02T09:00:30.000Z";
  const queued = runRecord("b", { status: "queued", agent: "claude", startedAt: later });
  expect(runConsoleSummary([], now)).toBeNull();
  expect(
    runConsoleSummary([runRecord("a"), queued, runRecord("c", { status: "queued" })], now),
  ).toMatchObject({ line: "2 runs · claude · 30s", tone: "live", runningPrimary: null });
  expect(
    lineOf(runRecord("a", { returnLane: "agent-direct" }), runRecord("b", { startedAt: "" })),
  ).toBe("2 finished · codex · exited");
  expect(lineOf(runRecord("a"))).toBe("No return recorded · codex");
  expect(lineOf(runRecord("a", { ...STARTED, status: "failed" }))).toBe("Run failed · codex");
  expect(lineOf(runRecord("a", { ...NEVER, status: "killed" }))).toBe("codex never started");
});

test("the newest run of each task, of one board", () => {
  const runs = [
    runRecord("a", { startedAt: "2026-03-02T10:00:00.000Z" }),
    runRecord("b"),
    runRecord("c", { boardFolderPath: "/other", startedAt: "2026-03-02T11:00:00.000Z" }),
  ];
  expect(latestRunByTask(runs, "c:/board")?.get("TASK-0042")?.runId).toBe("a");
  expect(latestRunByTask(null, "c:/board")).toBeUndefined();
});
