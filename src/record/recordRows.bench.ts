/*
 * Measures how the time to build the record's rows from task files grows, as ratios of two
 * medians, so that the machine's own speed largely cancels out. Parsing happens once, at load.
 * Because readTaskRows saves each row by its packet object, the copies from readAnew decide which
 * rows must be built again.
 */
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { parsePacket } from "../board/packetParser.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { mergeRows, readTaskRows } from "./recordRows.js";

const SIGNAL =
  "\n## TAVRIN_SIGNAL\n\n```text\naction=create_packet\nat=2026-03-02T09:05:03Z\n```\n";

const packets = Array.from({ length: 2000 }, (_, index): PacketRecord => {
  const id = `TASK-${index}`;
  const text = `# ${id} - Mend\n\nState: READY\n\n## Objective\n\n${"A sentence about the work.\n".repeat(120)}\n## Acceptance Criteria\n${SIGNAL.repeat(5)}`;
  const packet = parsePacket(text, `${id}.md`, `/queue/${id}.md`, { fileHash: `${index}` });
  if (!packet) throw new Error(`${id} wasn't read.`);
  return packet;
});

const rowsOf = async (read: readonly PacketRecord[]) =>
  mergeRows(await readTaskRows({ packets: read }));
/** Reading a packet again creates a new object. */
const readAnew = (packet: PacketRecord) => ({ ...packet });
const firstPass = (count: number) => () => rowsOf(packets.slice(0, count).map(readAnew));

// Ten times the tasks should cost about ten times the time, while work that grew with the square
// would come near 100.
benchLimit("the record's rows of 2,000 tasks against those of 200", 20, async () => {
  const [largeMs = 0, smallMs = 0] = await medianMs(firstPass(2000), firstPass(200));
  return largeMs / smallMs;
});

benchLimit("the record's rows after one change, against all of 2,000 tasks", 0.1, async () => {
  // Fills the saved rows first, so that each timed change finds 1,999 rows and builds one, though
  // the sort still covers all 2,000.
  await rowsOf(packets);
  const [changeMs = 0, firstMs = 0] = await medianMs(
    () => rowsOf(packets.with(7, readAnew(packets[7] as PacketRecord))),
    firstPass(2000),
  );
  return changeMs / firstMs;
});
