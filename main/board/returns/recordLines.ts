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

/** How many lines the recent lists of a board cover. */
const RECENT_LINES = 200;

/** The content of a record's lines, whether validated or not. */
export interface RecordLines {
  /**
   * From the validated records, and from lines written before the chain began. Lines inserted later
   * are left out: with a copied id, they could keep a real return from being recorded.
   */
  known: KnownRecords;
  /** The last lines, oldest first. Lines that aren't JSON objects are left out. */
  recent: readonly RecordLine[];
}

interface KnownRecords {
  ids: Set<string>;
  /**
   * The folders in which the board lay when records were written. Each path ends with a separator.
   */
  boardFolders: Set<string>;
}

/**
 * Whether a return is on the record, also if it was recorded before the board was moved, or by an
 * earlier version.
 */
export function isOnRecord(
  { signal, formerIdIn }: FoundReturn,
  { known: { ids, boardFolders } }: RecordLines,
): boolean {
  if (ids.has(signal.id)) return true;
  for (const folder of boardFolders) if (ids.has(formerIdIn(folder))) return true;
  return false;
}

/**
 * The lines of a record that was just validated. The caller holds the append lock. If every line is
 * a validated record, as is normal, the log isn't read again.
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

/** Finds the end of the board's path, which is followed by a folder for returns. */
const BOARD_FOLDER_END = /[\\/](?=(?:queue|inbox|handoffs)[\\/])/g;

function addRecord({ id, sourcePath }: JsonObject, { ids, boardFolders }: KnownRecords): void {
  if (typeof id !== "string") return;
  ids.add(id);
  if (typeof sourcePath !== "string") return;
  for (const { index } of sourcePath.matchAll(BOARD_FOLDER_END)) {
    boardFolders.add(sourcePath.slice(0, index + 1));
  }
}

/** Boards from before the chain keep their old lines forever. */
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
      // On a broken record every line counts, so that returns after the break don't look new.
      if (!(valid && chainBegan)) addRecord(record, known);
      if (index >= lines.length - RECENT_LINES) recent.push(withPresentPlaces(record, board));
    }
    if (index % LINES_PER_TURN === 0) await nextTurn();
  }
  return { known, recent };
}
