import { expect, test } from "vitest";
import { tabFit } from "./taskTabs.js";

const widths = { dashboard: 100, preview: 40, code: 40, chain: 200, evidence: 90 };

test.each([
  // Clamped, the five take 100 + 88 + 88 + 168 + 90 and four gaps.
  ["preview", 550, widths, "dashboard preview code chain evidence"],
  ["preview", 549, widths, "dashboard preview code chain"],
  // The dashboard is too wide, a later one fits.
  ["evidence", 275, widths, "preview evidence"],
  ["chain", 60, widths, "chain"],
  ["preview", 549, {}, "dashboard preview"],
] as const)(
  "with %s open, %d pixels of measured %o show %s",
  (active, available, measured, shown) => {
    expect(tabFit({ widths: measured, available, active }).visible.join(" ")).toBe(shown);
  },
);
