import { setImmediate as nextTurn } from "node:timers/promises";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { RecordLine } from "../../../common/board/recordTypes.js";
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
  /** By task id: what its packet was called when returns were found in it. */
  packetNames: Map<string, Set<string>>;
}

/**
 * The returns that aren't on the record yet. A return is known also if it was recorded before its
 * board was moved or its packet renamed, or by an earlier version.
 */
export function newReturns(
  returns: readonly FoundReturn[],
  { known }: RecordLines,
): readonly FoundReturn[] {
  const { ids } = known;
  // One record stands for one return, so that an agent can say the same again in a second file.
  const claimed = new Set<string>();
  const left = new Map<string, FoundReturn>();
  for (const found of returns) {
    const { id } = found.signal;
    if (ids.has(id)) claimed.add(id);
    else if (!left.has(id)) left.set(id, found);
  }
  return [...left.values()].filter((found) => {
    const former = formerIds(found, known).find((id) => ids.has(id) && !claimed.has(id));
    if (former !== undefined) claimed.add(former);
    return former === undefined;
  });
}

function formerIds(
  { signal, onBoard, idAt }: FoundReturn,
  { boardFolders, packetNames }: KnownRecords,
): string[] {
  const folder = onBoard.slice(0, -1);
  const names = new Set(onBoard.slice(-1));
  if (signal.sourceKind === "packet") {
    for (const name of packetNames.get(signal.taskId) ?? []) names.add(name);
  }
  return [...names].flatMap((name) => {
    const place = [...folder, name];
    const earlier = [...boardFolders].map((board) => board + place.join(board.at(-1)));
    return [place.join("/"), ...earlier].map(idAt);
  });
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
  const known = {
    ids: new Set<string>(),
    boardFolders: new Set<string>(),
    packetNames: new Map<string, Set<string>>(),
  };
  for (const record of records) addRecord(record, known);
  return known;
}

/** Finds the end of the board's path, which is followed by a folder for returns. */
const BOARD_FOLDER_END = /[\\/](?=(?:queue|inbox|handoffs)[\\/])/g;

function addRecord({ id, sourcePath, taskId }: JsonObject, known: KnownRecords): void {
  if (typeof id !== "string") return;
  known.ids.add(id);
  if (typeof sourcePath !== "string") return;
  for (const { index } of sourcePath.matchAll(BOARD_FOLDER_END)) {
    known.boardFolders.add(sourcePath.slice(0, index + 1));
  }
  const packetName = /[\\/]queue[\\/]([^\\/]+)$/.exec(sourcePath)?.[1];
  if (packetName === undefined || typeof taskId !== "string") return;
  const names = known.packetNames.get(taskId) ?? new Set();
  known.packetNames.set(taskId, names.add(packetName));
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
