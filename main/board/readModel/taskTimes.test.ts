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

it("tells when something happened on a task last, whatever the clocks of agents say", () => {
  const { at } = dispatchOf(TASK, "codex");
  const times = (...records: Parameters<typeof chainOf>) => taskTimesOf(chainOf(...records))[TASK];
  const yesterday = returned("2026-03-02T10:00:00+01:00");
  const ahead = returned("2031-01-01T00:00:00Z");
  expect(times(yesterday)).toEqual({ last: "2026-03-02T09:00:00.000Z" });
  expect(times(ahead, yesterday)).toEqual({ last: "2026-03-03T09:00:00.000Z" });
  const accept = { id: "a", type: "accept" as const, taskId: TASK, at: yesterday.at };
  expect(times(accept)?.accepted).toBe("2026-03-02T09:00:00.000Z");
  expect(times(dispatchOf(TASK, "codex"))).toMatchObject({
    dispatched: new Date(String(at)).toISOString(),
    dispatchedTo: "codex",
  });
});
