/*
 * Checks the summary text and the number of reasons for not watching, with each case changing a
 * few facts of a common base.
 */
import { expect, test } from "vitest";
import { taskWatchSummary, type WatchFacts } from "./taskWatch.js";

const asked = { run: false, text: "waits for your permission" } as const;

/**
 * Work has come back, but it names neither workspace nor files. The referee is allowed to run, yet
 * has nothing to start from.
 */
const RETURNED: WatchFacts = {
  hasSignal: true,
  scope: null,
  hasCopy: false,
  namedFiles: 0,
  autoGate: { run: true },
  decisions: 0,
};

// The number counts reasons, not only the one in the text. The task without a scope has 4: scope,
// same files, referee and decisions. Without an `autoGate`, same files and referee drop out
// altogether, which leaves 0 in the last case.
test.each<[string, Partial<WatchFacts>, string, notWatching: number]>([
  [
    "nothing returned",
    { hasSignal: false, autoGate: asked },
    "Not watching yet: nothing has been returned on this task.",
    3,
  ],
  [
    "a clean return",
    { scope: { kind: "clean" }, namedFiles: 2 },
    "Watching: file scope, other agents changing the same files, automatic referee.",
    0,
  ],
  [
    "neither workspace nor files",
    {},
    "Not watching: its return named no workspace and no files, so nothing can be checked automatically.",
    3,
  ],
  [
    "a known copy that nobody looked into",
    { hasCopy: true },
    "Not watching: file scope — its files haven’t been compared with the task’s scope.",
    3,
  ],
  [
    "a task without a scope",
    { scope: { kind: "undeclared" }, autoGate: asked, decisions: 1 },
    "Not watching: file scope — the task declares none.",
    4,
  ],
  ["nobody watches", { scope: { kind: "violation" }, autoGate: null }, "Watching: file scope.", 0],
])("what is watched: %s", (_case, facts, text, notWatching) => {
  const watch = taskWatchSummary({ ...RETURNED, ...facts });
  expect(watch.text).toBe(text);
  expect(watch.notWatching).toHaveLength(notWatching);
});
