/*
 * Checks that work stops being awaited at its deadline, and that a time limit counts waking time
 * and barely any sleep. Fake timers replace real ones only in the second group, whose shared
 * `reached` is cleared before each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { afterTimeAwake, byDeadline } from "./deadlines.js";
import { sleepFor } from "./testing/sleep.js";

it("never waits past a deadline, and ignores what comes after it", async () => {
  // The work fails at 60 ms, but the deadline at 20 ms wins.
  const late = await byDeadline(
    () => new Promise<string>((_, reject) => setTimeout(() => reject(new Error("late")), 60)),
    performance.now() + 20,
    () => "in time",
  );
  expect(late).toBe("in time");
  // Keeps the test running until the late rejection has happened, so that an unhandled one would
  // show.
  await new Promise((resolve) => setTimeout(resolve, 80));
});

describe("a limit in time awake", () => {
  const reached = vi.fn();
  beforeEach(() => {
    reached.mockClear();
    vi.useFakeTimers();
  });
  afterEach(() => void vi.useRealTimers());

  it.each([200, 1000, 20_300])("takes %i ms while the computer is awake", (ms) => {
    afterTimeAwake(ms, reached);
    vi.advanceTimersByTime(ms - 1);
    expect(reached).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(reached).toHaveBeenCalledTimes(1);
  });

  it("hardly counts an hour asleep", () => {
    afterTimeAwake(20_000, reached);
    vi.advanceTimersByTime(10_000);
    // Sleep counts for at most 2 s, so at least 8 of the remaining 10 s are left: 7.5 s isn't
    // enough, 10 s is.
    sleepFor(3_600_000);
    vi.advanceTimersByTime(7500);
    expect(reached).not.toHaveBeenCalled();
    vi.advanceTimersByTime(2500);
    expect(reached).toHaveBeenCalledTimes(1);
  });

  it("isn't stretched by a process that is always busy", () => {
    afterTimeAwake(20_000, reached);
    // Each turn is below the cap of 2 s and counts in full: 12 × 1.8 s = 21.6 s.
    for (let turn = 0; turn < 12; turn += 1) sleepFor(1800);
    expect(reached).toHaveBeenCalledTimes(1);
  });

  it("can be cancelled at any step", () => {
    const cancel = afterTimeAwake(5000, reached);
    vi.advanceTimersByTime(2500);
    cancel();
    vi.advanceTimersByTime(60_000);
    expect(reached).not.toHaveBeenCalled();
  });
});
