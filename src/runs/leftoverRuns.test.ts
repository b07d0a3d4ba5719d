/*
 * Checks that loosely typed answers about leftover processes become complete entries and one
 * readable result.
 */
import { expect, test } from "vitest";
import { parseOrphanRuns, stopOutcomeText } from "./leftoverRuns.js";

test("reads the remaining processes with all known details", () => {
  // Pid 0 and null are dropped, since only positive integer pids count; the numeric `startedAt`
  // becomes null because only text is accepted.
  const survey = { corvaneOrphans: [{ pid: 7, name: "", startedAt: 3 }, { pid: 0 }, null] };
  expect(parseOrphanRuns(survey)).toEqual([
    { pid: 7, name: "unknown process", startedAt: null, summary: "pid 7" },
  ]);
  expect(parseOrphanRuns(null)).toEqual([]);
});

test("names each process that is still running, with the reason", () => {
  const submitted = parseOrphanRuns({ corvaneOrphans: [{ pid: 1 }, { pid: 2 }, { pid: 3 }] });
  const answer = {
    ownProcessesKilled: [{ pid: 1, killed: true }],
    approvedForeignOutcomes: [{ pid: 2, killed: false, refusedReason: "it has children" }],
    resultNotRecorded: "The result isn't on the record.",
  };
  // Notes follow the submitted order, and pid 3, absent from the answer, gets the fallback reason.
  expect(stopOutcomeText(answer, submitted)).toEqual({
    text: "Stopped 1 of 3. pid 2: it has children pid 3: no outcome was reported for it The result isn't on the record.",
    stoppedPids: [1],
  });
  // `notActed` overrides even the reported kill of pid 1.
  expect(stopOutcomeText({ ...answer, notActed: "Nothing was done." }, submitted)).toEqual({
    text: "Nothing was done.",
    stoppedPids: [],
  });
});
