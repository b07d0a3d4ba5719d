import path from "node:path";
import { isJsonObject, type JsonObject, membersOf } from "../../common/lib/json.js";
import { mayLookAt } from "./ownOrders.js";

/** The board's folder, which is the parent of the record folder. */
export function eventChainBoardRoot(eventPath: string): string {
  const folder = path.dirname(eventPath);
  return path.basename(folder).toLowerCase() === ".tavrin" ? path.dirname(folder) : folder;
}

/**
 * Members of a record that name a file of the board: the folder, and how deep the file lies in it.
 */
const BOARD_FILES: Record<string, { folder: string; depth: number }> = {
  packetPath: { folder: "queue", depth: 1 },
  inboxPath: { folder: "inbox", depth: 2 },
  handoffPath: { folder: "handoffs", depth: 1 },
  // The folder for pasted returns. Other reports are elsewhere.
  report: { folder: ".tavrin", depth: 2 },
};

/**
 * Updates the paths in a record to where the board lies now, since it may have been moved or
 * copied. The log itself never changes. `sourcePath` isn't updated, because the ids of earlier
 * returns depend on it.
 */
export function withPresentPlaces<Line extends JsonObject>(
  record: Line,
  board: string,
  platform: NodeJS.Platform = process.platform,
): Line {
  const changes: JsonObject = {};
  for (const [member, place] of Object.entries(BOARD_FILES)) {
    const file = record[member];
    const present = typeof file === "string" ? presentPlace(file, board, place) : file;
    if (present !== file) changes[member] = present;
  }
  // The agent's instructions lie in the board, but still name the place where the board was.
  if (record.type === "dispatch" && changes.packetPath) changes.namesFormerPlace = true;
  // A repair contains the lanes that it holds.
  if (Array.isArray(record.recoveredHolds)) {
    changes.recoveredHolds = record.recoveredHolds.map((hold) =>
      isJsonObject(hold) ? withPresentPlaces(hold, board, platform) : hold,
    );
  }
  const present = Object.keys(changes).length === 0 ? record : { ...record, ...changes };
  if (platform !== "win32") return present;
  return withoutStrangePlaces(present, (place) => mayLookAt(board, place, platform), board);
}

/** Members of a record that can name a place anywhere. */
const ANY_PLACES = [...Object.keys(BOARD_FILES), "workspace", "cwd"];

/** A place that mustn't be looked at is read as a path that no disk can have. */
function withoutStrangePlaces<Line extends JsonObject>(
  record: Line,
  isAllowed: (place: string) => boolean,
  board: string,
): Line {
  const changes: JsonObject = {};
  for (const member of ANY_PLACES) {
    const named = record[member];
    if (typeof named === "string" && !isAllowed(named)) changes[member] = nowhere(named, board);
  }
  const { pin } = record;
  const copy = membersOf(pin).sandboxWorkspace;
  if (isJsonObject(pin) && typeof copy === "string" && !isAllowed(copy)) {
    changes.pin = { ...pin, sandboxWorkspace: nowhere(copy, board) };
  }
  return Object.keys(changes).length === 0 ? record : { ...record, ...changes };
}

/** Windows allows no question mark in names. */
function nowhere(place: string, board: string): string {
  return path.win32.join(path.win32.parse(board).root, "?network", place);
}

function presentPlace(
  file: string,
  board: string,
  { folder, depth }: { folder: string; depth: number },
): string {
  const isPresent = file.startsWith(path.join(board, folder) + path.sep);
  // The rules of Windows also recognise the absolute paths of other systems.
  if (isPresent || !path.win32.isAbsolute(file)) return file;
  // The board may come from Windows. On other systems, a backslash is an ordinary character in a
  // name.
  const names = file.split(file.startsWith("/") ? "/" : /[\\/]/);
  const start = names.lastIndexOf(folder, names.length - 1 - depth);
  return start === -1 ? file : path.join(board, ...names.slice(start));
}
