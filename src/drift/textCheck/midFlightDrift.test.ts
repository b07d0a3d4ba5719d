import { expect, test } from "vitest";
import { appendCanonDecisionRecord, emptyContinuityCanon } from "../../project/canonChanges.js";
import { detectMidFlightDrift } from "./midFlightDrift.js";

test("reports a running agent once for each run and decision", () => {
  const { canon } = appendCanonDecisionRecord(emptyContinuityCanon("p"), {
    decisionText: "Deliveries stay in the database",
    alternatives: ["a separate retry queue with workers"],
  });
  const run = (
    runId: string,
    status: "running" | "exited",
    tail: string,
    endedAt: string | null = null,
  ) => ({ runId, status, tail, endedAt, taskId: "TASK-1", agent: "codex" });
  const against = "Next: a separate retry queue with workers.";
  const runs = [
    run("1", "running", `${against}\n${against}`),
    run("2", "exited", against),
    run("3", "running", " "),
    run("5", "running", against, "2026-03-02T10:00:00.000Z"),
  ];
  const seen = new Set<string>();
  const look = (also = runs) =>
    detectMidFlightDrift({ runs: also, canon, seen }).map(({ key }) => key.split("::")[0]);
  expect(look()).toEqual(["1"]);
  expect(look([...runs, run("4", "running", against)])).toEqual(["4"]);
  expect(detectMidFlightDrift({ runs, canon: undefined, seen: new Set() })).toEqual([]);
});
