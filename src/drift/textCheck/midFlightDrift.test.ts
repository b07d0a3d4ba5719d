/*
 * Feeds sample agent output to `detectMidFlightDrift` and checks which runs it flags. The tests
 * share one canon with a single decision, and the output quotes the alternative that this decision
 * rejected. The first test carries one `seen` set from call to call, while the table below gives
 * each row a fresh one.
 */
import { expect, test } from "vitest";
import { appendCanonDecisionRecord, emptyContinuityCanon } from "../../project/canonChanges.js";
import { detectMidFlightDrift } from "./midFlightDrift.js";

const { canon } = appendCanonDecisionRecord(emptyContinuityCanon("p"), {
  decisionText: "Deliveries stay in the database",
  alternatives: ["a separate retry queue with workers"],
});

test("reports a running agent once for each run and decision", () => {
  const run = (
    runId: string,
    status: "running" | "exited",
    tail: string,
    endedAt: string | null = null,
  ) => ({ runId, status, tail, endedAt, taskId: "TASK-1", agent: "codex" });
  const against = "codex\nNext: a separate retry queue with workers.";
  // Only run 1 counts: run 2 has exited, run 3 printed just a space, and run 5 has an end time
  // although its status still says running. Run 1 says the sentence twice but gives one finding.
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
  // Run 1 is already in `seen` from the call above, so only the added run 4 is new.
  expect(look([...runs, run("4", "running", against)])).toEqual(["4"]);
  expect(detectMidFlightDrift({ runs, canon: undefined, seen: new Set() })).toEqual([]);
});

const AGAINST = "Next: a separate retry queue with workers.";
const EXEC = "exec\n/bin/bash -lc 'cat RULES.md' in /a\n succeeded in 0ms:\n";
/**
 * The space at the end turns the sentence appended to it into an unchanged line of the diff.
 */
const PATCH = "apply patch\npatch: completed\n/a/b.md\n@@ -1,2 +1,2 @@\n ";

test.each([
  ["what Codex says", "codex", `codex\nI look.\n${EXEC}# Rules\n\ncodex\n${AGAINST}\n`, true],
  ["the same in colours", "codex", `\x1b[35m\x1b[3mcodex\x1b[0m\x1b[0m\n${AGAINST}\n`, true],
  ["what Codex has read", "codex", `codex\nI look.\n${EXEC}${AGAINST}\n\ncodex\nDone.\n`, false],
  ["a file whose beginning is cut off", "codex", `les\n${AGAINST}\n\ncodex\nI see.\n`, false],
  ["lines around its patch", "codex", `codex\nI write.\n${PATCH}${AGAINST}\n`, false],
  ["what others print", "claude", AGAINST, true],
])("compares what an agent says, not what it reads: %s", (_, agent, tail, isFound) => {
  const run = { runId: "1", status: "running", endedAt: null, taskId: "TASK-1" } as const;
  const found = detectMidFlightDrift({ runs: [{ ...run, agent, tail }], canon, seen: new Set() });
  expect(found).toHaveLength(isFound ? 1 : 0);
});
