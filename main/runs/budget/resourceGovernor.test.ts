/*
 * Checks the queue that hands out run slots: its order, cancelling, time limit and behaviour after
 * sleep. The requests use a made-up machine with room for one run, so a second request must wait
 * until the first slot is released. The queue and the slot count are shared by the whole module,
 * so each test has to give back its slots, or the next one would start with a full host.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { HostSnapshot } from "../../../common/runs/capacity.js";
import { sleepFor } from "../../platform/testing/sleep.js";
import { availableMemory } from "./freeMemory.js";
import {
  acquireRunSlot,
  activeSlotCount,
  describeGovernor,
  queuedCount,
  readHostSnapshot,
} from "./resourceGovernor.js";

const GIB = 1024 ** 3;

/** A machine with room for one run. */
const oneRun = async (): Promise<HostSnapshot> => ({
  parallelism: 2,
  totalMemBytes: 16 * GIB,
  freeMemBytes: 8 * GIB,
  freeMemRatio: 0.5,
  platform: "linux",
  at: "2026-12-21T10:00:00.000Z",
});

function request(options: { signal?: AbortSignal; maxWaitMs?: number } = {}) {
  const reports: string[] = [];
  const slot = acquireRunSlot({
    readSnapshot: oneRun,
    onWait: ({ message, detail }) => reports.push(`${message} — ${detail}`),
    ...options,
  });
  // Keeps a rejection that comes before the test awaits the slot from being reported as unhandled.
  // The returned promise still rejects.
  slot.catch(() => {});
  return { slot, reports };
}

test("slots are given in the order of the requests, and a cancelled one makes way", async () => {
  const first = await request().slot;
  expect(first.waited).toBe(false);

  const cancel = new AbortController();
  const second = request({ signal: cancel.signal });
  const third = request();
  const fourth = request();
  await expect.poll(queuedCount).toBe(3);
  // There is a single report although the host is checked every half second, because a repeated
  // text isn't reported again.
  expect(third.reports).toEqual([
    "waiting for capacity, 1 ahead — at capacity: 1 of 1 lanes busy (cap bound by cpu; 2 logical CPUs, 8.0 GB free)",
  ]);

  cancel.abort();
  await expect(second.slot).rejects.toThrow("Run cancelled before start; nothing was spawned.");
  first.release();
  // The second call must do nothing. Otherwise the count would fall to -1, and the third and
  // fourth requests would both get a slot.
  first.release();
  const slot = await third.slot;
  expect(slot.waited).toBe(true);
  expect([activeSlotCount(), queuedCount()]).toEqual([1, 1]);

  slot.release();
  (await fourth.slot).release();
  expect([activeSlotCount(), queuedCount()]).toEqual([0, 0]);
});

test("a host that stays full refuses with the numbers that blocked the run", async () => {
  const busy = await request().slot;
  // The time limit only sets a flag, so the refusal comes after the next look at the host, up to
  // half a second later than the 100 ms.
  await expect(request({ maxWaitMs: 100 }).slot).rejects.toThrow(
    /^resource governor refused the run after waiting \ds — at capacity: 1 of 1 lanes busy .*\. The host did not free up; nothing was started\. Stop a running lane or free memory, then retry\.$/,
  );
  busy.release();
  expect([activeSlotCount(), queuedCount()]).toEqual([0, 0]);
});

test("a request still waits after the computer slept", async () => {
  const busy = await request().slot;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const next = request();
  await expect.poll(queuedCount).toBe(1);
  // An hour is far beyond the default limit of 120 seconds. The second that follows leaves time
  // for further looks, in which a request that counted the sleep as waiting would be refused.
  sleepFor(3_600_000);
  await vi.advanceTimersByTimeAsync(1000);
  busy.release();
  (await next.slot).release();
});

// Both requests read the host before either has a slot. The active count is read after that wait,
// and the slot is granted without another one in between, so the second request sees the first
// one's slot.
test("two requests never take the last slot together", async () => {
  const both = [request(), request()];
  await expect.poll(queuedCount).toBe(1);
  expect(activeSlotCount()).toBe(1);
  for (const { slot } of both) (await slot).release();
});

test("a start that was cancelled beforehand neither queues nor takes a slot", async () => {
  await expect(request({ signal: AbortSignal.abort() }).slot).rejects.toThrow("cancelled");
  expect([activeSlotCount(), queuedCount()]).toEqual([0, 0]);
});

test("the real machine can be read", async () => {
  const { parallelism, totalMemBytes, freeMemBytes } = await readHostSnapshot();
  expect(parallelism).toBeGreaterThan(0);
  expect(freeMemBytes).toBeGreaterThan(0);
  expect(freeMemBytes).toBeLessThan(totalMemBytes);
  expect((await describeGovernor()).plan.cap).toBeGreaterThan(0);
});

// A share of 0 is a valid answer and differs from undefined, which makes freeMemoryBytes fall back
// to the figure from Node.js. 35% of 8 GiB is rounded down to whole bytes.
test("free memory on macOS is the share that the system names", () => {
  expect(availableMemory("35\n", 8 * GIB)).toBe(3_006_477_107);
  expect(availableMemory("0\n", 8 * GIB)).toBe(0);
  for (const text of ["", "\n", "sysctl: unknown oid\n"]) {
    expect(availableMemory(text, 8 * GIB)).toBeUndefined();
  }
});
