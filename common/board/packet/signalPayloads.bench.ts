import { describe } from "vitest";
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";
import { signalBlock } from "./signalBlock.js";
import { parseSignalPayloads } from "./signalPayloads.js";

const packet = `${"A sentence about the work.\n".repeat(30)}\n${signalBlock({
  taskId: "TASK-0007",
  state: "RETURNED",
  at: "2026-03-02",
})}\n`;

// Agents write these texts, and other writers of the board may have to wait until they are read.
describe("signal blocks in 8 times the text", () => {
  for (const [name, piece] of [
    ["ordinary packets", packet],
    ["headings alone", "## TAVRIN_SIGNAL\n"],
    ["open fences alone", "```text\nTAVRIN_SIGNAL:\n"],
  ] as const) {
    const parse = (bytes: number) => {
      const text = piece.repeat(bytes / piece.length);
      return async () => parseSignalPayloads(text);
    };
    // If the time grew with the square of the length, it would take 64 times as long.
    benchLimit(name, 32, async () => {
      const [longMs = 0, shortMs = 1] = await medianMs(parse(4_000_000), parse(500_000));
      return longMs / shortMs;
    });
  }
});
