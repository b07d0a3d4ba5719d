import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { appendBoardEventLine } from "../appendEvent.js";
import { openBoardFolder } from "../boardPathSafety.js";

/** An empty folder that goes when the test ends. */
export async function makeFolder(name = "ostrand-"): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), name));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

/** A started board with this many records, `e-1` and so on. */
export async function makeBoard(records = 0): Promise<string> {
  const board = await makeFolder("board-");
  await openBoardFolder(board, { connect: true });
  for (let index = 1; index <= records; index++) await appendRecord(board, `e-${index}`);
  return board;
}

export function appendRecord(board: string, id: string) {
  return appendBoardEventLine(board, { id, type: "verify", at: "2026-03-02T09:05:03.000Z" });
}
