/*
 * Checks that parse time grows in step with packet length. Each sample text is repeated to about 1
 * MB and half of that, and the ratio of the two times is held against 2.5, where linear work gives
 * about 2.
 */
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { parsePacket } from "./packetParser.js";

const TEXTS = {
  "an ordinary packet": "The report is docs/report.md, `npm test` passes: see C:\\work\\log.txt.\n",
  "an endless path": "a:/",
  "open headings": "## TAVRIN_SIGNAL\n",
};

for (const [name, text] of Object.entries(TEXTS)) {
  const parse = (length: number) => async () =>
    parsePacket(`# TASK-1 - Mend\n\n${text.repeat(length / text.length)}`, "TASK-1-mend.md", "");
  benchLimit(`${name} of 1 MB, against half of it`, 2.5, async () => {
    const [longMs = 0, shortMs = 0] = await medianMs(parse(1_000_000), parse(500_000));
    return longMs / shortMs;
  });
}
