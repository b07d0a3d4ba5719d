/** Numbers are never sent exactly, only the range in which they lie. */

/** Sorted by limit. The last token has none. */
type Ranges = readonly (readonly [limit: number, token: string])[];

function rangeBelow(value: number, ranges: Ranges, above: string): string {
  return ranges.find(([limit]) => !(value >= limit))?.[1] ?? above;
}

function rangeUpTo(value: number, ranges: Ranges, above: string): string {
  return ranges.find(([limit]) => !(value > limit))?.[1] ?? above;
}

/** Anything that isn't a number counts as zero. */
function finite(value: number): number {
  return Number.isFinite(value) ? value : 0;
}

export function countBucket(count: number): string {
  const ranges: Ranges = [
    [0, "n_0"],
    [1, "n_1"],
    [5, "n_2_5"],
    [20, "n_6_20"],
    [100, "n_21_100"],
  ];
  return rangeUpTo(finite(count), ranges, "n_100_plus");
}

export function durationBucket(seconds: number): string {
  const ranges: Ranges = [
    [30, "lt_30s"],
    [60, "30_60s"],
    [180, "1_3m"],
    [600, "3_10m"],
  ];
  return rangeBelow(finite(seconds), ranges, "10m_plus");
}

export function minutesBucket(minutes: number): string {
  const ranges: Ranges = [
    [5, "lt_5m"],
    [15, "5_15m"],
    [60, "15_60m"],
  ];
  return rangeBelow(finite(minutes), ranges, "60m_plus");
}

export function daysBucket(days: number): string {
  if (finite(days) < 1) return "day_0";
  const ranges: Ranges = [
    [7, "days_1_7"],
    [30, "days_8_30"],
    [90, "days_31_90"],
  ];
  return rangeUpTo(days, ranges, "days_90_plus");
}
