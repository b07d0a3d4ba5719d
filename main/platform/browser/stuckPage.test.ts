/*
 * Runs the page watch on fake timers against a session whose answers can be held back. `hangs`
 * decides whether a new call is answered, and `release` keeps the held answers in the order of
 * their calls.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProtocolSession } from "./protocol.js";
import { watchPulse } from "./stuckPage.js";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a stuck page is reported once, freed, and reported again when it is stuck again", async () => {
  let hangs = false;
  const release: (() => void)[] = [];
  const send = vi.fn((_method: string) =>
    hangs ? new Promise<void>((resolve) => release.push(resolve)) : Promise.resolve(),
  );
  const unresponsive = vi.fn();
  const session = { send, on: vi.fn() } as unknown as ProtocolSession;
  const pulse = watchPulse(session, unresponsive, { freeStuckPage: true });

  await vi.advanceTimersByTimeAsync(60_000);
  expect(unresponsive).not.toHaveBeenCalled();

  hangs = true;
  // The first unanswered pulse leaves at 62.5 s, so its 10 seconds aren't over yet at 69 s.
  await vi.advanceTimersByTimeAsync(9000);
  expect(unresponsive).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(unresponsive).toHaveBeenCalledTimes(1);
  const freed = send.mock.calls.filter(([method]) => method === "Runtime.terminateExecution");
  expect(freed).toHaveLength(1);

  // The held pulse comes first, before the call that frees the page. Answering it ends the
  // patience, and the next pulse hangs anew.
  release.shift()?.();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(unresponsive).toHaveBeenCalledTimes(2);
  pulse.stop();
});
