/*
 * Tests the two figures of the Record page, from the bridge's answer to the finished wording. A
 * fake bridge feeds the real `checkRecord`, and the result goes to both `checkedFigure` and
 * `breaksFigure`, so the table covers the judging as well as the texts. Hints are compared by a
 * fragment, which leaves the rest of a sentence free to change.
 */
import { expect, it } from "vitest";
import { breaksFigure, checkedFigure } from "./chainCheckTexts.js";
import { checkRecord } from "./checkRecord.js";

const check = { valid: true, recordsValid: true, checked: 3, length: 3, brokenAt: null };
const broken = { ...check, valid: false, recordsValid: false, brokenAt: 1233 };

it.each([
  [check, "clean", "3", "the entries still line up", "0", "recompute passed over 3 entries"],
  [
    { ...check, checked: 0, length: 0 },
    "clean",
    "0",
    "no entries on this board yet",
    "—",
    "no chained entries to check",
  ],
  [
    { ...check, checked: 0 },
    "clean",
    "0",
    "carries a linked record",
    "—",
    "no chained entries to check",
  ],
  [
    { ...check, checked: 1, valid: false },
    "clean",
    "1",
    "where the chain ends",
    "—",
    "the entry checked out",
  ],
  [
    { ...check, checked: 0, length: 0, valid: false },
    "clean",
    "0",
    "restore the record from a backup",
    "—",
    "entries are missing",
  ],
  [
    broken,
    "not_repairable",
    "—",
    "Line 1,234 of this board's record",
    "1",
    "chain breaks at line 1234",
  ],
  [broken, "repairable", "—", "was cut off, as by a crash", "—", "the last write was cut off"],
] as const)(
  "describes the answer %j on a %s board",
  async (answer, state, value, sentence, breaks, hint) => {
    const diagnosis = { state, findings: [], summary: "" };
    const busy = { ...diagnosis, state: "busy", reason: "writer" } as const;
    // The bridge first answers busy and then gives the row's own state, as when a writer finishes
    // between two requests. Further requests repeat the row's state. Answers with valid records
    // never ask for a diagnosis.
    const diagnoses = [busy, diagnosis];
    const verdict = {
      state: "checked" as const,
      ...(await checkRecord(
        {
          verifyEventChain: async () => ({ ...answer, lastWriteUnfinished: false }),
          boardCrashDiagnosis: async () => diagnoses.shift() ?? diagnosis,
        },
        "/board",
      )),
    };
    expect(checkedFigure(verdict)).toMatchObject({
      value,
      hint: expect.stringContaining(sentence),
    });
    expect(breaksFigure(verdict)).toMatchObject({
      value: breaks,
      hint: expect.stringContaining(hint),
    });
  },
);
