import type { RecordKind } from "../components/ui/Chip.js";
import { localDayKey } from "../lib/times.js";
import type { ChainRecordRow } from "./chainRecordRow.js";

/** The filters of the list. An absent one keeps every row. */
export interface RecordFilters {
  types?: readonly RecordKind[];
  missions?: readonly string[];
  verifyState?: "verified" | "unverified";
  hashPrefix?: string;
  /** "2024-05-01", in the operator's time zone. Both the first and the last day are included. */
  startDate?: string;
  endDate?: string;
}

export function recordMatchesFilters(row: ChainRecordRow, filters: RecordFilters): boolean {
  const { types, missions, verifyState, hashPrefix, startDate, endDate } = filters;
  if (types?.length && !types.includes(row.type)) return false;
  if (missions?.length && !missions.includes(row.missionTag)) return false;
  if (verifyState && row.verified !== (verifyState === "verified")) return false;
  if (hashPrefix && !row.hash.toLowerCase().startsWith(hashPrefix.trim().toLowerCase())) {
    return false;
  }
  if (!startDate && !endDate) return true;
  const day = localDayKey(row.at);
  return (!startDate || day >= startDate) && (!endDate || day <= endDate);
}

/** Returns the filters with one changed. An empty value removes it. */
export function withFilter<Key extends keyof RecordFilters>(
  filters: RecordFilters,
  key: Key,
  value: RecordFilters[Key],
): RecordFilters {
  const { [key]: _, ...others } = filters;
  return value?.length ? { ...others, [key]: value } : others;
}

/**
 * Leaves out dates that are still being typed. Days are compared as text, so half a date would hide
 * the wrong rows.
 */
export function filtersInForce({ startDate, endDate, ...others }: RecordFilters): RecordFilters {
  return {
    ...others,
    ...(isRealDate(startDate) && { startDate }),
    ...(isRealDate(endDate) && { endDate }),
  };
}

/** True if the text is like "2024-05-01" and that day exists. */
export function isRealDate(text: string | undefined): text is string {
  if (text === undefined || !/^\d{4}-\d\d-\d\d$/.test(text)) return false;
  const date = new Date(`${text}T00:00:00Z`);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text);
}
