import { expect, test } from "vitest";
import { tabFit } from "./taskTabs.js";

const widths = { dashboard: 100, preview: 80, code: 60.5, chain: 120, evidence: 90 };

test.each([
  // The five tabs need 450.5 pixels, or 466.5 with the four gaps.
  ["preview", 466, widths, "dashboard preview code chain evidence"],
  ["preview", 465, widths, "dashboard preview code chain"],
  // The dashboard is too wide, but a later tab fits.
  ["evidence", 260, widths, "preview evidence"],
  ["chain", 60, widths, "chain"],
  ["preview", 549, {}, "dashboard preview"],
] as const)(
  "with %s open, %d pixels of measured %o show %s",
  (active, available, measured, shown) => {
    expect(tabFit({ widths: measured, available, active }).visible.join(" ")).toBe(shown);
  },
);
