/*
 * Checks the badge and label of the rail icon, with and without a readable list.
 */
import { expect, test } from "vitest";
import { runIcon, runIconUnreadable } from "./railRuns.js";

test("shows live runs and an unreadable list in the icon", () => {
  const icon = runIcon({ line: "2 runs", liveCount: 2, note: "TASK-0002", attention: false });
  expect(icon).toEqual({ badge: "2", label: "2 runs — TASK-0002" });
  expect(runIconUnreadable(icon)).toEqual({
    badge: "2",
    label: "2 runs — TASK-0002 — Couldn't list your agent runs. Open Agent runs to check.",
  });
  // Without an earlier icon there is no count to keep, so "!" stands in.
  expect(runIconUnreadable(null).badge).toBe("!");
});
