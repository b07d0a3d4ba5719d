const STRICT_ISO_TIME =
  /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.(\d{1,6}))?(?:Z|([+-])(\d\d):(\d\d))$/;

/**
 * Parses a complete ISO time into milliseconds since 1970, with fractions. Returns null for
 * anything else and for dates that don't exist. `Date.parse` accepts much more.
 */
export function parseStrictIsoTime(text: string | null | undefined): number | null {
  const parts = STRICT_ISO_TIME.exec(text?.trim() ?? "");
  if (!parts) return null;
  const [year = 0, month = 0, day = 0, hours = 0, minutes = 0, seconds = 0] = parts
    .slice(1, 7)
    .map(Number);
  const [fraction = "", sign, offsetHours = "0", offsetMinutes = "0"] = parts.slice(7);
  if (year < 1 || Number(offsetHours) > 23 || Number(offsetMinutes) > 59) return null;

  // The `Date` constructor reads years below 100 as 19xx, so the year is set afterwards.
  const date = new Date(Date.UTC(2000, month - 1, day, hours, minutes, seconds));
  date.setUTCFullYear(year, month - 1, day);
  const written = (text ?? "").trim().slice(0, 19);
  if (date.toISOString().slice(0, 19) !== written) return null;

  const offset = (Number(offsetHours) * 60 + Number(offsetMinutes)) * 60_000;
  const fractionMs = Number(fraction.padEnd(6, "0")) / 1000;
  return date.getTime() + fractionMs - (sign === "-" ? -offset : offset);
}
