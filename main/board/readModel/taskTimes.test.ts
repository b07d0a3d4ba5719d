/*
 * Checks the times that a task's records yield: which one is its last, and when it was dispatched
 * and accepted. Records go through `chainOf` into `taskTimesOf`, and the results are compared as
 * ISO strings in UTC. The first test covers clocks that jumped between records, the second one the
 * times that agents state for their own returns.
 */
import { expect, it } from "vitest";
import { chainOf, dispatchOf } from "../lanes/testing/chain.js";
import { taskTimesOf } from "./taskTimes.js";

const TASK = "TASK-0007";
const returned = (at: string) => ({
  id: `s-${at}`,
  type: "agent_signal" as const,
  taskId: TASK,
  state: "RETURNED",
  at,
  ingestedAt: "2026-03-03T09:00:00.000Z",
});

it("keeps the order of the record after the clock was set back", () => {
  const events = (...times: [taskId: string, at: string][]) => {
    const records = times.map(([taskId, at]) => ({ id: at, type: "accept" as const, taskId, at }));
    return Object.entries(taskTimesOf(chainOf(...records))).map(
      ([id, { last }]) => `${id} ${last}`,
    );
  };
  const [ten = "", eleven = "", noon = ""] = [10, 11, 12].map(
    (hour) => `2026-03-02T${hour}:00:00.000Z`,
  );
  const tomorrow = "2026-03-03T10:00:00.000Z";
  // With noon as the newest time, B's time of tomorrow can't be true, so B gets the time of C less
  // 1 ms: 11:00 becomes 10:59:59.999.
  expect(events(["A", ten], ["B", tomorrow], ["C", eleven], ["D", noon])).toEqual([
    ...[`A ${ten}`, `B 2026-03-02T10:59:59.999Z`],
    ...[`C ${eleven}`, `D ${noon}`],
  ]);
  // It was wrong only for a while.
  expect(events(["A", ten], ["B", "2001-01-01T00:00:00.000Z"], ["C", eleven])).toEqual([
    ...[`A ${ten}`, `B ${ten}`, `C ${eleven}`],
  ]);
});

it("tells when something happened on a task last, whatever the clocks of agents say", () => {
  const { at } = dispatchOf(TASK, "codex");
  const times = (...records: Parameters<typeof chainOf>) => taskTimesOf(chainOf(...records))[TASK];
  const yesterday = returned("2026-03-02T10:00:00+01:00");
  const ahead = returned("2031-01-01T00:00:00Z");
  expect(times(yesterday)).toEqual({ last: "2026-03-02T09:00:00.000Z" });
  // The year 2031 is capped at `ingestedAt`, 09:00 on March 3. The older return after it doesn't
  // lower `last`.
  expect(times(ahead, yesterday)).toEqual({ last: "2026-03-03T09:00:00.000Z" });
  const accept = { id: "a", type: "accept" as const, taskId: TASK, at: yesterday.at };
  expect(times(accept)?.accepted).toBe("2026-03-02T09:00:00.000Z");
  expect(times(dispatchOf(TASK, "codex"))).toMatchObject({
    dispatched: new Date(String(at)).toISOString(),
    dispatchedTo: "codex",
  });
});
