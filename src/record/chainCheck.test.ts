/*
 * Tests how a chain check's answer and a crash diagnosis become the text on a button, and when a
 * record counts as lacking the tasks that were started. The first test runs two functions in a
 * row, so each row of its table fixes both the choice of outcome and its wording. The second gets
 * its packets from the real parser.
 */
import { expect, it } from "vitest";
import { parsePacket } from "../board/packetParser.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { chainCheckOutcome, chainCheckOutcomeText, lacksStartedTasks } from "./chainCheck.js";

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
  // The defaults come first so that a row's own `brokenAt` replaces null.
  const check = { length: 5, brokenAt: null, ...answer };
  expect(chainCheckOutcomeText(chainCheckOutcome(check, { state }))).toBe(text);
});

it("notices a record without any of the tasks that were started", () => {
  const packetOf = (id: string, action: string) =>
    parsePacket(
      `# ${id} - Mend\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\naction=${action}\n\`\`\`\n`,
      id,
      id,
    );
  // A packet that doesn't parse is dropped by `?? []`. If both were dropped, the first expectation
  // below would fail, as no started task would be left.
  const started = ["TASK-1", "TASK-2"].flatMap((id) => packetOf(id, "dispatch") ?? []);
  const onlyMade = [packetOf("TASK-3", "create_packet") ?? []].flat();
  const lacks = (packets: readonly PacketRecord[], taskDispatchCounts: Record<string, number>) =>
    lacksStartedTasks(packets, { laneControlIntegrity: "verified", taskDispatchCounts });
  // TASK-3 has a count but was never dispatched, so it doesn't help: TASK-1 and TASK-2 have none.
  expect(lacks([...started, ...onlyMade], { "TASK-3": 1 })).toBe(true);
  // One started task with a count is enough for false, even though TASK-1 has none.
  expect(lacks(started, { "TASK-2": 1 })).toBe(false);
  expect(lacks(onlyMade, {})).toBe(false);
});
