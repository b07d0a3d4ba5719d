/*
 * Checks when the overdue alert comes and goes, with a lane of its own and fake time, and how each
 * kind of answer ends a browser sign-in.
 */
import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { AccountChangeOverdueAlert } from "./AccountChangeOverdueAlert.js";
import { createAccountLane } from "./accountLane.js";
import { settleBrowserSignIn } from "./browserSignIn.js";

// Restored here and not in the test, so that a failed expectation can't leave fake timers to the
// next one.
afterEach(() => {
  vi.useRealTimers();
});

test("tells the operator when signing out takes longer than half a minute", () => {
  vi.useFakeTimers();
  const lane = createAccountLane();
  render(<AccountChangeOverdueAlert lane={lane} />);
  // Beginning a change returns the function that ends it.
  const end = lane.beginAccountChange();
  // One millisecond short of the 30,000 at which the alert is due.
  act(() => void vi.advanceTimersByTime(29_999));
  expect(screen.queryByRole("alert")).toBeNull();
  act(() => void vi.advanceTimersByTime(1));
  expect(screen.getByRole("alert").textContent).toMatch(/^Signing out is taking longer/);
  act(end);
  expect(screen.queryByRole("alert")).toBeNull();
});

test.each([
  [{ ok: true, state: "complete", email: "ana@example.com" }, "finished"],
  [{ ok: true, state: "declined" }, "Sign-in cancelled. Nothing was saved on this device."],
  [{ ok: false, error: "expired", message: "Too late." }, "Too late."],
] as const)("the answer %o ends a sign-in with: %s", async (answer, end) => {
  const said: string[] = [];
  const screenOf = (isDisposed: boolean) => ({
    answer: Promise.resolve(answer),
    isDisposed: () => isDisposed,
    finish: async () => void said.push("finished"),
    settle: (text: string) => void said.push(text),
  });
  // A disposed screen must be told nothing, so the single entry expected comes from the second
  // call.
  await settleBrowserSignIn(screenOf(true));
  await settleBrowserSignIn(screenOf(false));
  expect(said).toEqual([end]);
});
