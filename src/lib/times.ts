/**
 * Formats times as short texts. A time that can't be parsed gives a fixed text; nothing here
 * throws.
 */

const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** Sorts ISO times as text, the oldest first. Missing ones count as the oldest. */
export function byTime(a: string | null, b: string | null): number {
  const [one, other] = [a ?? "", b ?? ""];
  return one < other ? -1 : one > other ? 1 : 0;
}

/** The unit is chosen before rounding, so 59.7 seconds are "60s". */
function compactAge(ms: number): string {
  if (ms < 0) return "just now";
  if (ms < MINUTE_MS) return `${Math.round(ms / SECOND_MS)}s`;
  if (ms < HOUR_MS) return `${Math.round(ms / MINUTE_MS)}m`;
  if (ms < DAY_MS) return `${Math.round(ms / HOUR_MS)}h`;
  return `${Math.round(ms / DAY_MS)}d`;
}

/** "89s", "1m 30s". */
export function durationText(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / SECOND_MS));
  if (Number.isNaN(seconds)) return "—";
  return seconds < 90 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

const HAS_SECONDS = /:\d\d:\d\d/;

export function timeAgo(isoTime: string, nowMs: number): string {
  const ms = nowMs - Date.parse(isoTime);
  if (Number.isNaN(ms)) return "—";
  // Without seconds, the time is only known to the minute.
  const precision = HAS_SECONDS.test(isoTime) ? 0 : MINUTE_MS;
  return ms < precision ? "just now" : `${compactAge(ms)} ago`;
}

/** "2024-05-01 · 09:30:00 UTC" */
export function utcStamp(isoTime: string): string {
  const iso = utcIso(isoTime);
  return iso === undefined ? isoTime : `${iso.slice(0, 10)} · ${iso.slice(11, 19)} UTC`;
}

/** "09:30Z" */
export function clockStampUtc(isoTime: string): string {
  const iso = utcIso(isoTime);
  return iso === undefined ? isoTime : `${iso.slice(11, 16)}Z`;
}

/** " (2024-05-01)", to be put at the end of a sentence. Empty without a time. */
export function dateSuffix(isoTime: string): string {
  const iso = utcIso(isoTime);
  return iso === undefined ? "" : ` (${iso.slice(0, 10)})`;
}

/** "2024-05-01" */
export function isoDateOrUnknown(isoTime: string | null | undefined): string {
  return utcIso(isoTime ?? "")?.slice(0, 10) ?? "an unknown date";
}

function utcIso(isoTime: string): string | undefined {
  const date = new Date(isoTime);
  return isValid(date) ? date.toISOString() : undefined;
}

// Days in the operator's own time zone

/** "2024-05-01" */
export function localDayKey(time: string | Date): string {
  const date = new Date(time);
  if (!isValid(date)) return typeof time === "string" ? time.slice(0, 10) : "";
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(String);
  return `${year?.padStart(4, "0")}-${month?.padStart(2, "0")}-${day?.padStart(2, "0")}`;
}

/** The number of days from `a` to `b`. Null when one of them can't be parsed. */
export function calendarDayDiff(a: string | Date, b: string | Date): number | null {
  const [from, to] = [new Date(a), new Date(b)];
  return isValid(from) && isValid(to) ? Math.round((midnight(to) - midnight(from)) / DAY_MS) : null;
}

/** Treats the local date as a UTC date, because days in UTC always have 24 hours. */
function midnight(date: Date): number {
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
}

/** Counts both the first and the last day: "today", "1 day", "3 days". */
export function daySpanLabel(
  from: string | Date | null | undefined,
  to: string | Date | null | undefined,
  now = new Date(),
): string {
  const difference = from && to ? calendarDayDiff(from, to) : null;
  if (difference === null || !to) return "—";
  if (difference !== 0) return `${Math.abs(difference) + 1} days`;
  return localDayKey(to) === localDayKey(now) ? "today" : "1 day";
}

function isValid(date: Date): boolean {
  return !Number.isNaN(date.getTime());
}

/** An agent's last dispatch: its local time, "none", or the original text if it isn't a time. */
export function formatDispatchTime(time: string | null | undefined): string {
  return time ? (localTime(time) ?? time) : "none";
}

/** Hour and minute in the operator's own format. Undefined when the time can't be parsed. */
export function localTime(time: string | Date): string | undefined {
  const date = new Date(time);
  if (!isValid(date)) return undefined;
  return date.toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
}

/** The local time as "09:05"; "—" when it can't be parsed. */
export function clockTime(time: string | Date): string {
  const date = new Date(time);
  if (!isValid(date)) return "—";
  return [date.getHours(), date.getMinutes()]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}

/** Like `clockTime`, with the date in front unless it is today: "2024-05-01 · 09:05". */
export function dayAndClock(time: string | Date, now = new Date()): string {
  const clock = clockTime(time);
  const isToday = localDayKey(time) === localDayKey(now);
  return clock === "—" || isToday ? clock : `${localDayKey(time)} · ${clock}`;
}
