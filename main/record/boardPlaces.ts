import path from "node:path";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";

/** The folder above the log's folder, when that one is the record folder. */
export function eventChainBoardRoot(eventPath: string): string {
  const folder = path.dirname(eventPath);
  return path.basename(folder).toLowerCase() === ".tavrin" ? path.dirname(folder) : folder;
}

/** The members that name a file of the board: in which folder, and how deep below it. */
const BOARD_FILES: Record<string, { folder: string; depth: number }> = {
  packetPath: { folder: "queue", depth: 1 },
  inboxPath: { folder: "inbox", depth: 2 },
  handoffPath: { folder: "handoffs", depth: 1 },
};

/**
 * A record as its readers get it: it names the board's files where they lie now. The board may have been
 * moved or copied since, and the log itself never changes. `sourcePath` stays as it was written, since
 * the ids of earlier returns rest on it.
 */
export function withPresentPlaces<Line extends JsonObject>(record: Line, board: string): Line {
  const changes: JsonObject = {};
  for (const [member, place] of Object.entries(BOARD_FILES)) {
    const file = record[member];
    const present = typeof file === "string" ? presentPlace(file, board, place) : file;
    if (present !== file) changes[member] = present;
  }
  // A repair lists the lanes that it holds.
  if (Array.isArray(record.recoveredHolds)) {
    changes.recoveredHolds = record.recoveredHolds.map((hold) =>
      isJsonObject(hold) ? withPresentPlaces(hold, board) : hold,
    );
  }
  return Object.keys(changes).length === 0 ? record : { ...record, ...changes };
}

function presentPlace(
  file: string,
  board: string,
  { folder, depth }: { folder: string; depth: number },
): string {
  const isPresent = file.startsWith(path.join(board, folder) + path.sep);
  // By the rules of Windows, a path of any other system is absolute too.
  if (isPresent || !path.win32.isAbsolute(file)) return file;
  // The board may come from Windows. Elsewhere a backslash is a letter like any other.
  const names = file.split(file.startsWith("/") ? "/" : /[\\/]/);
  const start = names.lastIndexOf(folder, names.length - 1 - depth);
  return start === -1 ? file : path.join(board, ...names.slice(start));
}
