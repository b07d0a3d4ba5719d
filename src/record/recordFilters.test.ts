/*
 * Tests one row against many filters, by way of `filtersInForce`, which drops unusable dates, and
 * then `recordMatchesFilters`, which decides.
 */
import { expect, it } from "vitest";
import type { ChainRecordRow } from "./chainRecordRow.js";
import { filtersInForce, type RecordFilters, recordMatchesFilters } from "./recordFilters.js";

/**
 * Months count from 0, so 4 is May. The time is local, one minute before midnight. West of UTC its
 * ISO text already names 2 May, so a filter that read the day from that text would fail there.
 */
const ROW: ChainRecordRow = {
  id: "r",
  type: "audit",
  missionTag: "Retry webhooks",
  time: "—",
  text: "",
  hash: "abc123",
  at: new Date(2024, 4, 1, 23, 59).toISOString(),
  verified: false,
};

it.each<[RecordFilters, boolean]>([
  [{}, true],
  [{ types: [], missions: [] }, true],
  [{ types: ["task", "audit"], missions: ["Retry webhooks"] }, true],
  [{ types: ["task"] }, false],
  [{ missions: ["Board tasks"] }, false],
  [{ verifyState: "unverified" }, true],
  [{ verifyState: "verified" }, false],
  [{ hashPrefix: " ABC " }, true],
  [{ hashPrefix: "bc" }, false],
  [{ startDate: "2024-05-01", endDate: "2024-05-01" }, true],
  [{ startDate: "2024-05-02" }, false],
  [{ endDate: "2024-04-30" }, false],
  // Incomplete dates and days that don't exist hide nothing.
  [{ endDate: "2024-04" }, true],
  [{ endDate: "2024-02-30" }, true],
  [{ startDate: "1.5.2025" }, true],
])("the filters %j let a row of 1 May pass: %s", (filters, passes) => {
  // Without `filtersInForce`, the end date "2024-04" would hide the row, because "2024-05-01"
  // sorts after it as text.
  expect(recordMatchesFilters(ROW, filtersInForce(filters))).toBe(passes);
});
