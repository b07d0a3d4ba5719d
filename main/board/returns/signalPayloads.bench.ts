/*
 * Compares the time parseSignalPayloads needs for 1,000,000 characters with the time for 500,000,
 * for ordinary packets and for two texts that repeat an opening with nothing after it.
 */
import { describe } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";

const packet = `${"A sentence about the work.\n".repeat(30)}\n${signalBlock({
  taskId: "TASK-0007",
  state: "RETURNED",
  at: "2026-03-02",
})}\n`;

// Agents write these texts, and other writers of the board may have to wait until they are read.
describe("signal blocks in twice the text", () => {
  for (const [name, piece] of [
    ["ordinary packets", packet],
    ["headings alone", "## TAVRIN_SIGNAL\n"],
    ["open fences alone", "```text\nTAVRIN_SIGNAL:\n"],
  ] as const) {
    const parse = (bytes: number) => {
      // The text is built before the measured function exists, so building it isn't timed.
      const text = piece.repeat(bytes / piece.length);
      return async () => parseSignalPayloads(text);
    };
    benchLimit(name, 3, async () => {
      // Time in proportion to the length gives about 2, quadratic time about 4; the 3 above lies
      // between.
      const [fullMs = 0, halfMs = 0] = await medianMs(parse(1_000_000), parse(500_000));
      return fullMs / halfMs;
    });
  }
});
