/*
 * Tests how pushed runs are bundled and how a list read fits between them. A fake bridge captures
 * the callback, so a test pushes runs and answers the list by hand, while fake timers move the
 * clock. The module's push counter and push numbers carry over from one test to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { onRunPushes, readRunList } from "./runPushes.js";

let push: (run: Pick<RunRecord, "runId" | "tail">) => void;
let answerList: () => void;
let handedOn: string[][];
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  const bridge = {
    onRunEvent(callback: typeof push) {
      push = callback;
      return () => {
        push = () => {
          throw new Error("Nobody listens.");
        };
      };
    },
    listAgentRuns: () =>
      new Promise((resolve) => {
        answerList = () => resolve([]);
      }),
  };
  vi.stubGlobal("tavrin", bridge);
  handedOn = [];
  stop = onRunPushes((runs) => handedOn.push(runs.map(({ runId, tail }) => `${runId}:${tail}`)));
});
// Stopping comes first, so that the pending timer is cleared while the fake clock still owns it.
afterEach(() => {
  stop();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("thousands of pushes arrive ten times a second, each run in its newest form", () => {
  // 350 steps of 3 ms make 1050 ms: one immediate hand-on and ten timed ones.
  for (let count = 1; count <= 3500; count += 1) {
    push({ runId: `r-${count % 2}`, tail: String(count) });
    if (count % 10 === 0) vi.advanceTimersByTime(3);
  }
  expect(handedOn.length).toBeLessThan(13);
  vi.advanceTimersByTime(100);
  expect(handedOn.at(-1)).toEqual(["r-1:3499", "r-0:3500"]);

  // The timer finds nothing waiting and ends, so the next push goes out at once.
  vi.advanceTimersByTime(1000);
  push({ runId: "r-1", tail: "after a pause" });
  expect(handedOn.at(-1)).toEqual(["r-1:after a pause"]);
});

test("what waits is handed on before a list is read, and again before its answer is merged", async () => {
  push({ runId: "first", tail: "" });
  push({ runId: "before", tail: "" });
  const reading = readRunList();
  expect(handedOn).toEqual([["first:"], ["before:"]]);
  push({ runId: "meanwhile", tail: "" });
  answerList();
  const read = await reading;
  expect(handedOn.at(-1)).toEqual(["meanwhile:"]);
  // The numbers of earlier pushes lie below the sequence, which leaves only the run pushed during
  // the read.
  const newer = [...(read?.lastPushes ?? [])].filter(
    ([, number]) => number >= (read?.sequence ?? 0),
  );
  expect(newer.map(([runId]) => runId)).toEqual(["meanwhile"]);
});
