import { isJsonObject, parseJson } from "../../common/json.js";
import { readStored } from "../lib/storedValues.js";

/** How many automatic checks the referee made today. */
export interface RefereeDayBook {
  /** A day of the operator's own calendar: "2024-05-01". */
  day: string;
  spent: number;
}

export const AUTO_REFEREE_DAY_KEY = "cv-auto-referee-daily";

export function readRefereeDayBook(): RefereeDayBook | null {
  const stored = parseJson(readStored(AUTO_REFEREE_DAY_KEY) ?? "");
  if (!isJsonObject(stored) || typeof stored.day !== "string") return null;
  const { day, spent } = stored;
  const isCount = typeof spent === "number" && Number.isInteger(spent) && spent >= 0;
  return { day, spent: isCount ? spent : 0 };
}
