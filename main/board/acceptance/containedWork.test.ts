import { expect, onTestFinished, test, vi } from "vitest";
import { isContainedWork } from "./containedWork.js";

test("a look at the board doesn't wait long for git, and the last answer counts meanwhile", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const work = { folder: "/copy", commit: "a", onto: "b" };
  expect(await isContainedWork(work, async () => true)).toBe(true);

  const moved = { ...work, onto: "c" };
  let end = (_: boolean) => {};
  const look = isContainedWork(moved, () => new Promise((resolve) => (end = resolve)));
  await vi.advanceTimersByTimeAsync(3000);
  expect(await look).toBe(true);
  end(false);
  expect(await isContainedWork(moved)).toBe(false);
});

test("the first answer about some work is waited for, since nothing else is known of it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const squashed = { folder: "/copy", commit: "squashed", onto: "b" };
  const ask = () => new Promise<boolean>((resolve) => setTimeout(resolve, 500, true));
  const look = isContainedWork(squashed, ask);
  await vi.advanceTimersByTimeAsync(500);
  expect(await look).toBe(true);
});
