/*
 * Tests with fake timers how long `answeredSoon` waits and what it answers meanwhile. Answers stay
 * in the module from test to test, so each test asks a question of its own.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { answeredSoon } from "./containedWork.js";

test("a look at the board doesn't wait long for git, and the last answer counts meanwhile", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  expect(await answeredSoon("merged?", "a", async () => true)).toBe(true);

  let end = (_: boolean) => {};
  const ask = () => new Promise<boolean>((resolve) => (end = resolve));
  const look = answeredSoon("merged?", "b", ask);
  await vi.advanceTimersByTimeAsync(3000);
  // The new basis started a new answer that carries over `true`, which counts once 100 ms have
  // passed.
  expect(await look).toBe(true);
  end(false);
  // The basis is still `b`, so this look shares the pending answer and `ask` isn't called again.
  expect(await answeredSoon("merged?", "b", ask)).toBe(false);
});

test("the first answer about some work is waited for, since nothing else is known of it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const ask = () => new Promise<boolean>((resolve) => setTimeout(resolve, 500, true));
  const look = answeredSoon("squashed?", "a", ask);
  await vi.advanceTimersByTimeAsync(500);
  expect(await look).toBe(true);
});

test("where git fails, the last answer counts, and each look asks again without waiting long", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fail = () => Promise.reject(new Error("another program is at work"));
  expect(await answeredSoon("broken?", "a", fail)).toBe(false);
  const slow = () => new Promise<boolean>((resolve) => setTimeout(resolve, 900, true));
  // The failure cleared the basis, so `a` is asked again. Since an earlier answer exists, this
  // look waits 100 ms instead of 1000, too short for the 900 ms answer.
  const look = answeredSoon("broken?", "a", slow);
  await vi.advanceTimersByTimeAsync(100);
  expect(await look).toBe(false);
  await vi.advanceTimersByTimeAsync(800);
  expect(await answeredSoon("broken?", "a", slow)).toBe(true);
  expect(await answeredSoon("broken?", "b", fail)).toBe(true);
});
