/** Whether a stored time can be parsed. Used for records, head records and lock files. */
export function readsAsDate(text: string): boolean {
  return !Number.isNaN(Date.parse(text));
}

const ISO_DATE_TIME =
  /^(\d{4})-(\d\d)-(\d\d)(?:[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?$/i;

/**
 * Whether a text is a valid ISO-8601 date or date-time. Use this for times from others that will go
 * on the record, because `Date.parse` accepts even "TASK 7".
 */
export function isIsoDateTime(text: string): boolean {
  const parts = ISO_DATE_TIME.exec(text);
  if (!parts || !readsAsDate(text)) return false;
  const [year, month, day] = parts.slice(1, 4).map(Number);
  if (year === undefined || month === undefined || day === undefined) return false;
  const date = new Date(Date.UTC(2000, month - 1, day));
  date.setUTCFullYear(year, month - 1, day);
  return date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
}

/** `YYYYMMDDTHHMMSS`, in local time unless `utc` is set. */
export function compactTimestamp(date = new Date(), options: { utc?: boolean } = {}): string {
  const iso = options.utc ? date.toISOString() : localIso(date);
  return iso.slice(0, 19).replace(/[-:]/g, "");
}

/** `YYYY-MM-DD HH:MM` in local time. */
export function localTimestamp(date = new Date()): string {
  return localIso(date).slice(0, 16).replace("T", " ");
}

function localIso(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString();
}
