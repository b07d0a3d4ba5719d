import { cp, readFile, writeFile } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../appendEvent.js";
import { withEventLogLock } from "../appendLock.js";
import { openBoardFolder } from "../boardPathSafety.js";
import { eventChainHeadAnchorPath, eventPathOf } from "../headRecords.js";

/** A new board with this many records: `e-1`, `e-2` and so on. */
export async function makeBoard(records = 0): Promise<string> {
  const board = await makeFolder("board-");
  await openBoardFolder(board, { connect: true });
  for (let index = 1; index <= records; index++) await appendRecord(board, `e-${index}`);
  return board;
}

export function appendRecord(board: string, id: string) {
  return appendBoardEventLine(board, { id, type: "verify", at: "2026-03-02T09:05:03.000Z" });
}

/** Acts while another writer is between its line and its head records, which follow a moment later. */
export async function actBetweenEntries<Answer>(
  board: string,
  act: () => Promise<Answer>,
): Promise<Answer> {
  const head = eventChainHeadAnchorPath(eventPathOf(board));
  const before = await readFile(head);
  await appendRecord(board, "e-between");
  const after = await readFile(head);
  const acting = await withEventLogLock(eventPathOf(board), async () => {
    await writeFile(head, before);
    const answer = act();
    await Promise.race([answer.catch(() => {}), setTimeout(500)]);
    await writeFile(head, after);
    return { answer };
  });
  return await acting.answer;
}

/** Copies a board that may be open: whoever reads it takes its lock for a moment. */
export async function copyBoard(board: string, copy: string): Promise<void> {
  const filter = (file: string) => !file.includes(".append.lock");
  await cp(board, copy, { recursive: true, filter });
}
