/*
 * Compares formatted times with exact texts. The current time is passed in, so the results don't
 * depend on the clock. Ages and stamps are checked first, then calendar days, which depend on the
 * time zone and are tested around changes of the clocks.
 */
import { afterEach, expect, test } from "vitest";
import {
  calendarDayDiff,
  clockStampUtc,
  dateSuffix,
  dayAndClock,
  daySpanLabel,
  localDayKey,
  timeAgo,
  utcStamp,
} from "./times.js";

const NOW = Date.parse("2024-05-03T12:00:00Z");

// The unit is chosen first and the number rounded after that: 59.6 seconds stay in seconds as
// "60s", 90 seconds are 1.5 minutes and give "2m", and 36 hours are 1.5 days and give "2d".
test.each([
  [-60_000, "just now"],
  [0, "0s ago"],
  [59_600, "60s ago"],
  [90_000, "2m ago"],
  [36 * 3_600_000, "2d ago"],
  [Number.NaN, "—"],
])("shows %d ms ago as %j", (ms, text) => {
  // `toISOString` throws for an invalid date, so the NaN row uses a word that can't be parsed.
  const time = Number.isNaN(ms) ? "yesterday" : new Date(NOW - ms).toISOString();
  expect(timeAgo(time, NOW)).toBe(text);
});

test("counts no seconds of a time that has none", () => {
  // A time without seconds may be off by up to a minute, so 43 seconds are still "just now", while
  // 80 seconds round to one minute.
  const at = (seconds: number) => timeAgo("2024-05-03T12:00Z", NOW + seconds * 1000);
  expect([at(43), at(80)]).toEqual(["just now", "1m ago"]);
});

test("formats times in UTC, and returns other texts unchanged", () => {
  // At an offset of two hours, 01:30 is 23:30 UTC on the day before, so the date changes too.
  const time = "2024-05-01T01:30:00.250+02:00";
  expect([utcStamp(time), clockStampUtc(time), dateSuffix(time)]).toEqual([
    "2024-04-30 · 23:30:00 UTC",
    "23:30Z",
    " (2024-04-30)",
  ]);
  expect(
    ["soon"].flatMap((text) => [utcStamp(text), clockStampUtc(text), dateSuffix(text)]),
  ).toEqual(["soon", "soon", ""]);
  expect(localDayKey("2024-13-45 or so")).toBe("2024-13-45");
});

const zone = process.env.TZ;
afterEach(() => {
  process.env.TZ = zone;
});

test.each([
  // The first day ends a minute after the first time. Between the two times there is a day of 25
  // hours.
  ["America/New_York", "2024-11-03T03:59:00Z", "2024-11-03", "2024-11-04T05:00:00Z", 2],
  // With a day of 23 hours.
  ["Europe/Berlin", "2024-03-30T22:59:00Z", "2024-03-30", "2024-03-31T22:00:00Z", 2],
])("counts days in the time zone %s", (timeZone, before, day, after, days) => {
  process.env.TZ = timeZone;
  expect(localDayKey(before)).toBe(day === "2024-11-03" ? "2024-11-02" : day);
  // Only 25 hours and a minute pass in New York, and 23 hours and a minute in Berlin, yet both
  // count as two days because local dates are compared, not elapsed hours.
  expect(calendarDayDiff(before, after)).toBe(days);
  expect(calendarDayDiff(after, before)).toBe(-days);
  // The order of the two times doesn't matter: a difference of -2 gives 2 + 1 = 3 days.
  expect(daySpanLabel(after, before, new Date(after))).toBe("3 days");
  expect(daySpanLabel(after, after, new Date(after))).toBe("today");
  expect(daySpanLabel(before, before, new Date(after))).toBe("1 day");
  expect(daySpanLabel(undefined, after)).toBe("—");
});

test("shows the date with a time unless it is today", () => {
  // Built from local parts, so the test holds in every time zone. Months count from zero: 4 is
  // May.
  const now = new Date(2024, 4, 3, 12);
  expect(dayAndClock(new Date(2024, 4, 3, 0, 7), now)).toBe("00:07");
  expect(dayAndClock(new Date(2024, 4, 2, 23, 59), now)).toBe("2024-05-02 · 23:59");
  expect(dayAndClock("", now)).toBe("—");
});
