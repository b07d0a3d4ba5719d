/*
 * Times parseSignalPayloads on each kind of text at two lengths, so that a search that starts over
 * at every marker shows as growth beyond linear.
 */
import { bench, describe } from "vitest";
import { signalBlock } from "./signalBlock.js";
import { parseSignalPayloads } from "./signalPayloads.js";

const packet = `${"A sentence about the work.\n".repeat(30)}\n${signalBlock({
  taskId: "TASK-0007",
  state: "RETURNED",
  at: "2026-03-02",
})}\n`;

const KINDS: [string, string][] = [
  ["ordinary packets", packet],
  ["headings alone", "## TAVRIN_SIGNAL\n"],
  ["open fences alone", "```text\nTAVRIN_SIGNAL:\n"],
];

// Agents write these texts: twice the length may take at most 2.5 times as long.
describe.each(KINDS)("signal blocks in %s", (_, piece) => {
  // The count for repeat() loses its fraction, so a text can fall short by less than one piece.
  for (const kilobytes of [500, 1000]) {
    const text = piece.repeat((kilobytes * 1000) / piece.length);
    bench(`${kilobytes} kB`, () => {
      parseSignalPayloads(text);
    });
  }
});
