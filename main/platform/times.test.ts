/*
 * Checks strict validation of foreign text against the lenient parse, and the stamps made from a
 * date.
 */
import { expect, it } from "vitest";
import { compactTimestamp, isIsoDateTime, localTimestamp, readsAsDate } from "./times.js";

it("accepts a time from others only if the date exists", () => {
  const good = ["2026-03-02", "2024-02-29T09:05Z", "2026-03-02T09:05:03.123+02:00", "0001-01-01"];
  const bad = ["soon 5", "TASK 7", "2026-02-30", "2025-02-29", "2026-03-02T25:00Z", "2026", ""];
  expect(good.filter(isIsoDateTime)).toEqual(good);
  expect(bad.filter(isIsoDateTime)).toEqual([]);
  expect(readsAsDate("TASK 7")).toBe(true);
});

it("stamps local time, and UTC where it is asked for", () => {
  // Month 2 is March, and the parts are read as local time, so both local stamps hold in whatever
  // time zone the test runs.
  const date = new Date(2026, 2, 2, 9, 5, 3);
  expect(compactTimestamp(date)).toBe("20260302T090503");
  expect(localTimestamp(date)).toBe("2026-03-02 09:05");
  expect(compactTimestamp(new Date("2026-03-02T23:59:59Z"), { utc: true })).toBe("20260302T235959");
});
