import { addTo } from "../../common/lib/groups.js";
import { byTime, localDayKey } from "../lib/times.js";
import type { ChainRecordRow } from "./chainRecordRow.js";
import { isRealDate } from "./recordFilters.js";

interface RecordDay {
  /** "2024-05-01" */
  day: string;
  rows: ChainRecordRow[];
}

/**
 * Groups the rows by day in the operator's time zone, newest first. Rows without a valid date come
 * last; otherwise they would appear above today.
 */
export function groupRecordsByDay(rows: readonly ChainRecordRow[]): RecordDay[] {
  const days = new Map<string, ChainRecordRow[]>();
  for (const row of rows) {
    const day = localDayKey(row.at);
    addTo(days, day, row);
  }
  return [...days]
    .map(([day, rowsOfDay]) => ({
      day,
      rows: rowsOfDay.sort((a, b) => byTime(b.at, a.at)),
    }))
    .sort((a, b) => Number(isRealDate(b.day)) - Number(isRealDate(a.day)) || byTime(b.day, a.day));
}

export function dayHeading(day: string, now = new Date()): string {
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  if (day === localDayKey(now)) return "TODAY";
  return day === localDayKey(yesterday) ? "YESTERDAY" : day;
}
