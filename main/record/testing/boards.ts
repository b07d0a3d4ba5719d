import { cp } from "node:fs/promises";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../appendEvent.js";
import { openBoardFolder } from "../boardPathSafety.js";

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

/** Copies a board that may be open: whoever reads it takes its lock for a moment. */
export async function copyBoard(board: string, copy: string): Promise<void> {
  const filter = (file: string) => !file.includes(".append.lock");
  await cp(board, copy, { recursive: true, filter });
}
