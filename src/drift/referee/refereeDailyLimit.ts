import { isJsonObject, parseJson } from "../../../common/lib/json.js";
import { readStored, writeStored } from "../../lib/storedValues.js";
import { localDayKey } from "../../lib/times.js";

/** How many automatic checks were made on one day, in the operator's time zone. */
interface DaySpend {
  /** "2024-05-01" */
  day: string;
  spent: number;
}

/**
 * Counts automatic checks across all windows. Without storage, it counts only those of this page.
 */
interface RefereeDayBook {
  spentOn(day: string): number;
  book(day: string, spent: number): void;
  /** Counts a check that begins now. Returns its day, or null if today's limit is reached. */
  takeCheck(): string | null;
  /** Subtracts checks that were booked but not made. */
  refund(day: string, count: number): void;
}

/** The limit for all automatic checks together. */
export const AUTOMATIC_CHECKS_PER_DAY = 10;

const STORAGE_KEY = "cv-auto-referee-daily";

export function refereeToday(): string {
  return localDayKey(new Date());
}

export function createRefereeDayBook(): RefereeDayBook {
  let own: DaySpend | null = null;
  const spentOn = (day: string) =>
    Math.max(0, ...[own, storedSpend()].map((spend) => (spend?.day === day ? spend.spent : 0)));
  const book = (day: string, spent: number) => {
    own = { day, spent };
    writeStored(STORAGE_KEY, JSON.stringify(own));
  };
  return {
    spentOn,
    book,
    takeCheck() {
      const day = refereeToday();
      const spent = spentOn(day);
      if (spent >= AUTOMATIC_CHECKS_PER_DAY) return null;
      book(day, spent + 1);
      return day;
    },
    refund(day, count) {
      // After midnight, the old count no longer matters.
      const isOver = (storedSpend()?.day ?? day) !== day;
      if (count > 0 && own?.day === day && !isOver) book(day, Math.max(0, spentOn(day) - count));
    },
  };
}

function storedSpend(): DaySpend | null {
  const stored = parseJson(readStored(STORAGE_KEY) ?? "");
  if (!isJsonObject(stored) || typeof stored.day !== "string") return null;
  const { day, spent } = stored;
  const isCount = typeof spent === "number" && Number.isInteger(spent) && spent >= 0;
  return { day, spent: isCount ? spent : 0 };
}

/** The one that all automatic checks of this page share. */
export const refereeDayBook = createRefereeDayBook();
