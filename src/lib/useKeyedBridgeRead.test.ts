/*
 * Drives the hook with promises that the test settles by hand, so that an answer can arrive after
 * the key has changed. Each read adds one resolver to `answers`, in the order of the reads: index
 * 0 belongs to key "a", index 1 to "b".
 */
import { act, renderHook } from "@testing-library/react";
import { expect, it } from "vitest";
import { useKeyedBridgeRead } from "./useKeyedBridgeRead.js";

it("shows only answers for the current key, and keeps the last one while reading again", async () => {
  const answers: ((value: string) => void)[] = [];
  const load = () => new Promise<string>((resolve) => answers.push(resolve));
  const { result, rerender } = renderHook(({ key }) => useKeyedBridgeRead(key, load), {
    initialProps: { key: "a" as string | null },
  });
  expect(result.current).toMatchObject({ reading: true, value: null });
  rerender({ key: "b" });
  // The effect for "a" has been cleaned up by now, so its late answer is dropped.
  await act(async () => answers[0]?.("of a"));
  expect(result.current).toMatchObject({ reading: true, value: null });
  await act(async () => answers[1]?.("of b"));
  expect(result.current).toMatchObject({ reading: false, value: "of b" });
  // This third read is never answered.
  act(() => result.current.refresh());
  expect(result.current).toMatchObject({ reading: true, value: "of b" });
  rerender({ key: null });
  expect(result.current).toMatchObject({ reading: false, value: null });
});
