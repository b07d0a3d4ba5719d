/*
 * Builds a board's log for tests in one write instead of one append for each record. Every record
 * carries the hash of the one before it, and the head written last repeats the final hash and
 * position, so the two files agree.
 */
import { writeFile } from "node:fs/promises";
import type { JsonObject } from "../../../common/lib/json.js";
import { computeChainHash } from "../eventChain.js";
import { eventPathOf, writeEventChainHeadAnchor } from "../headRecords.js";

/** A typical record of about 800 bytes. */
export function sampleEvent(index: number): JsonObject {
  // The task ids repeat after 2000 records while the record ids go on: index 2001 gives
  // signal-2001 with TASK-0001.
  return {
    id: `signal-${index}`,
    type: "agent_signal",
    taskId: `TASK-${String(index % 2000).padStart(4, "0")}`,
    summary: "The parser now keeps the order of the fields. ".repeat(8),
    files: ["main/parser/fields.ts", "main/parser/fields.test.ts"],
    checks: { ran: true, failed: 0 },
    at: new Date(1_772_000_000_000 + index * 1000).toISOString(),
  };
}

/** Writes a whole record at once, identical to the result of this many appends. */
export async function writeLongLog(
  board: string,
  records: number,
  eventAt: (index: number) => JsonObject = sampleEvent,
): Promise<void> {
  const lines: string[] = [];
  let head = { chainHash: "", chainPosition: 0, at: "" };
  for (let index = 0; index < records; index++) {
    const chainPrev = head.chainHash || null;
    const record = { ...eventAt(index), chainPrev, chainPosition: index + 1 };
    // The hash is computed before it is added to the record, so it can't be part of its own input.
    const chainHash = computeChainHash(record, chainPrev);
    lines.push(JSON.stringify({ ...record, chainHash }));
    // This calls eventAt a second time for the same index, so it must return the same time each
    // time.
    head = { chainHash, chainPosition: index + 1, at: String(eventAt(index).at) };
  }
  await writeFile(eventPathOf(board), `${lines.join("\n")}\n`);
  await writeEventChainHeadAnchor(eventPathOf(board), head);
}
