/*
 * Checks notification throttling along its whole path, from raw kind and task id to throttle key
 * to decision. Each sequence of notices runs in order against one fresh map, so an earlier notice
 * can hold back a later one. The time is passed in as a number, so no test has to wait.
 */
import { expect, test } from "vitest";
import {
  decideNotification,
  notificationKind,
  notificationTaskId,
  notificationThrottleKey,
} from "./notificationGate.js";

const MINUTE = 60_000;

/** Which of these notifications about one task, given as minute and kind, are shown. */
function shown(notices: [minute: number, kind: string][]): boolean[] {
  const lastShown = new Map<string, number>();
  return notices.map(([minute, kind]) => {
    const key = notificationThrottleKey("TASK-0042", notificationKind(kind));
    // Minute 9.98 is 598,800 ms after the first notice, which leaves 1,200 ms of the ten-minute
    // window. At minute 10 the wait is exactly 0, so the notice is shown.
    return decideNotification(lastShown, key, 1_000_000 + minute * MINUTE).show;
  });
}

test.each<[string, [number, string][], boolean[]]>([
  [
    "an escalation after a first drift",
    [
      [0, "first-drift"],
      [1, "escalation"],
    ],
    [true, true],
  ],
  [
    "a first drift after an escalation",
    [
      [0, "escalation"],
      [1, "first-drift"],
    ],
    [true, false],
  ],
  [
    "the same slot a moment too early",
    [
      [0, "conflict"],
      [9.98, "mid-flight"],
    ],
    [true, false],
  ],
  [
    "the same slot ten minutes later",
    [
      [0, "conflict"],
      [10, "conflict"],
    ],
    [true, true],
  ],
  [
    "an unknown kind has a slot of its own",
    [
      [0, "escalation"],
      [1, "review"],
    ],
    [true, true],
  ],
])("%s", (_name, notices, expected) => {
  expect(shown(notices)).toEqual(expected);
});

test("a notice without a usable task is never held back", () => {
  // The leading dot fails the id pattern, so the key is undefined and the map is neither read nor
  // written.
  const key = notificationThrottleKey(notificationTaskId(".hidden"), "conflict");
  const lastShown = new Map<string, number>();
  expect([0, 1].map((now) => decideNotification(lastShown, key, now).show)).toEqual([true, true]);
});

test.each([
  [" TASK-7 ", "TASK-7"],
  ["a b", undefined],
  ["x".repeat(64), "x".repeat(64)],
  ["x".repeat(65), undefined],
  [7, undefined],
])("task id %j: %s", (value, id) => {
  expect(notificationTaskId(value)).toBe(id);
});
