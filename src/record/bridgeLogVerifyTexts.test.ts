import { expect, it } from "vitest";
import { judgeRecord } from "../../common/board/recordVerdict.js";
import { chainCheckOutcomeText } from "./bridgeLogVerifyTexts.js";

it.each([
  [
    { recordsValid: false, valid: false, checked: 5, brokenAt: 2 },
    "clean",
    "✗ chain broken at line 3",
  ],
  [
    { recordsValid: false, valid: false, checked: 5, brokenAt: 5 },
    "repairable",
    "the last write was cut off",
  ],
  [
    { recordsValid: false, valid: false, checked: 5, brokenAt: 5, lastWriteUnfinished: true },
    "busy",
    "the last write was cut off",
  ],
  [
    { recordsValid: false, valid: false, checked: 5, brokenAt: 5, lastWriteUnfinished: true },
    "not_repairable",
    "✗ chain broken at line 6",
  ],
  [{ recordsValid: true, valid: false, checked: 0 }, "clean", "entries are missing"],
  [{ recordsValid: true, valid: true, checked: 0 }, "clean", "no chained entries to check"],
  [{ recordsValid: true, valid: true, checked: 1 }, "clean", "✓ 1 event intact"],
  [
    { recordsValid: true, valid: false, checked: 5 },
    "repairable",
    "end-marker does not match — entries checked out",
  ],
] as const)("shows the answer %j with a %s board as %j", (answer, state, text) => {
  // The answer is spread last, so its own brokenAt replaces the null.
  const check = { length: 5, brokenAt: null, ...answer };
  expect(chainCheckOutcomeText(judgeRecord(check, { state }))).toBe(text);
});
