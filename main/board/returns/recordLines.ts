import { setImmediate as nextTurn } from "node:timers/promises";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { RecordLine } from "../../../common/board/records.js";
import { isJsonObject, type JsonObject, parseJson } from "../../../common/lib/json.js";
import { isMissing } from "../../platform/heldFiles.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { eventChainBoardRoot, withPresentPlaces } from "../../record/boardPlaces.js";
import type { EventChainWalk } from "../../record/eventChain.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import type { FoundReturn } from "./signalRecord.js";

/** How far back the recent lists of a board look. */
const RECENT_LINES = 200;

/** What a record's lines say, whether the chain vouches for them or not. */
export interface RecordLines {
  /**
   * Of the validated records, and of the lines from before the chain began. A line that was slipped
   * in later must not silence a return by its id.
   */
  known: KnownRecords;
  /** The last lines, oldest first. Lines that hold no object are left out. */
  recent: readonly RecordLine[];
}

interface KnownRecords {
  ids: Set<string>;
  /** Where the board lay when they were recorded, each path with its last separator. */
  boardFolders: Set<string>;
}

/** Also a return that was recorded before its board was moved here, or by an earlier version. */
export function isOnRecord(
  { signal, formerIdIn }: FoundReturn,
  { known: { ids, boardFolders } }: RecordLines,
): boolean {
  if (ids.has(signal.id)) return true;
  for (const folder of boardFolders) if (ids.has(formerIdIn(folder))) return true;
  return false;
}

/**
 * The lines behind a walk that was just made; the caller holds the append lock. Where every line is
 * a validated record, which is the normal case, the log isn't read again.
 */
export async function recordLinesOf(eventPath: string, walk: EventChainWalk): Promise<RecordLines> {
  if (walk.valid && walk.length === walk.chained.length) return linesOfRecords(walk.chained);
  const known = linesWithUnchained.get(walk.chained);
  if (known) return known;
  const lines = await readLines(eventPath, walk);
  if (walk.valid) linesWithUnchained.set(walk.chained, lines);
  return lines;
}

const linesOfRecords = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): RecordLines => ({
    known: knownOf(records),
    recent: records.slice(-RECENT_LINES),
  }),
);

function knownOf(records: readonly JsonObject[]): KnownRecords {
  const known = { ids: new Set<string>(), boardFolders: new Set<string>() };
  for (const record of records) addRecord(record, known);
  return known;
}

/** Before the folders in which returns are found. */
const BOARD_FOLDER_END = /[\\/](?=(?:queue|inbox|handoffs)[\\/])/g;

function addRecord({ id, sourcePath }: JsonObject, { ids, boardFolders }: KnownRecords): void {
  if (typeof id !== "string") return;
  ids.add(id);
  if (typeof sourcePath !== "string") return;
  for (const { index } of sourcePath.matchAll(BOARD_FOLDER_END)) {
    boardFolders.add(sourcePath.slice(0, index + 1));
  }
}

/** Boards from before the chain keep their old lines for ever. */
const linesWithUnchained = new WeakMap<readonly BoardEventRecord[], RecordLines>();

const LINES_PER_TURN = 2000;

async function readLines(
  eventPath: string,
  { valid, chained }: EventChainWalk,
): Promise<RecordLines> {
  const text = await readRegularFile(eventPath, "utf8").catch((error: unknown) => {
    if (isMissing(error)) return "";
    throw error;
  });
  const lines = text.split(/\r?\n/).filter((line) => line !== "");
  const board = eventChainBoardRoot(eventPath);
  const known = knownOf(chained);
  const recent: RecordLine[] = [];
  let chainBegan = false;
  for (const [index, line] of lines.entries()) {
    const record = parseJson(line);
    if (isJsonObject(record)) {
      chainBegan ||= typeof record.chainHash === "string" && record.chainHash !== "";
      // A broken record takes no entry, and what stands behind the break isn't new.
      if (!(valid && chainBegan)) addRecord(record, known);
      if (index >= lines.length - RECENT_LINES) recent.push(withPresentPlaces(record, board));
    }
    if (index % LINES_PER_TURN === 0) await nextTurn();
  }
  return { known, recent };
}
