import { access } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { RecordType } from "../../common/board/records.js";
import { type JsonObject, membersOf, textOrEmpty, textsIn } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { bounded } from "../platform/deadlines.js";
import { isMissing } from "../platform/heldFiles.js";
import { computerInPath, normalizedPath, realOrResolved } from "../platform/paths.js";
import { readProfileFile, writeProfileFile } from "../platform/profileFiles.js";

/**
 * Whoever can write to a board's folder can record orders to its agents in the operator's name, and a
 * board may come from somebody else. So the data folder keeps the hash of each order that this profile
 * has recorded, or that the operator has said is his. No other one reaches an agent as the operator's,
 * or makes the command guard milder.
 */
const ORDERS: ReadonlySet<unknown> = new Set<RecordType>([
  "dispatch",
  "operator_lane_command",
  "request_changes",
  "guard_settings",
]);

/** Undefined in a process that keeps no such file. Every order counts as the operator's there. */
let file: string | undefined;
/** Only the console notes anything. What an agent's tool records is the agent's. */
let isKeeper = false;
/** The hashes of his orders. */
let own = new Set<string>();
/**
 * Boards on which an earlier version worked, and which weren't read since. All that is on their
 * records counts as the operator's.
 */
let earlierBoards = new Set<string>();
/**
 * The boards of which it is settled whose they are: by the hash of their first record, so that a moved
 * one is known again, or by their place while they have none.
 */
let settledBoards = new Set<string>();
/** The computers on the network that he has named as places of work. Only Windows needs them. */
let ownComputers = new Set<string>();
const changes = createKeyedQueue();

/**
 * `boardsOfPage` is asked only after an update, or if the file is damaged. The operator isn't asked
 * about these boards. If an earlier version kept no such file, all that lies on them is his: otherwise
 * all of his agents would have to start anew.
 */
export async function keepOwnOrders(
  dataFolder: string,
  boardsOfPage: () => Promise<readonly string[]>,
): Promise<void> {
  file = fileIn(dataFolder);
  isKeeper = true;
  const kept = await readOwnOrders(file);
  if (kept?.settled !== undefined) return;
  try {
    const boards = await boardsOfPage();
    const areDeleted = await Promise.all(boards.map(isDeleted));
    const places = boards
      .filter((_, index) => !areDeleted[index])
      .map((each) => normalizedPath(each));
    settledBoards = new Set(places);
    if (kept === undefined) earlierBoards = new Set(places);
    await save();
  } catch (error) {
    console.warn("[orders]", error);
  }
}

/** The window waits for this, and a network drive may not answer. */
const LOOK_WITHIN_MS = 1000;

/** Another board may take the place of one that was deleted. One on a drive may come back. */
async function isDeleted(board: string): Promise<boolean> {
  const look = (folder: string) => bounded(() => isThere(folder), LOOK_WITHIN_MS);
  return (await look(board)) === false && (await look(path.dirname(board))) === true;
}

async function isThere(folder: string): Promise<boolean> {
  const error: unknown = await access(folder).catch((reason: unknown) => reason);
  return error === undefined || !isMissing(error);
}

/** For a tool that an agent starts, before each look at a board. The file may be out of its reach. */
export async function followOwnOrders(dataFolder: string): Promise<void> {
  isKeeper = false;
  const kept = fileIn(dataFolder);
  file = (await readOwnOrders(kept)) === undefined ? undefined : kept;
}

function fileIn(dataFolder: string): string {
  return path.join(dataFolder, "own-orders.json");
}

/** Undefined if there is no file that can be read. */
async function readOwnOrders(kept: string): Promise<JsonObject | undefined> {
  const content = await readProfileFile(kept);
  own = new Set(textsIn(content?.orders));
  earlierBoards = new Set(textsIn(content?.boards));
  settledBoards = new Set(textsIn(content?.settled));
  ownComputers = new Set(textsIn(content?.computers));
  return content;
}

/** Whether this profile wrote the record, or the record is no order. */
export function isOwnOrder(
  boardFolderPath: string,
  { type, chainHash }: Pick<BoardEventRecord, "type" | "chainHash">,
): boolean {
  return !ORDERS.has(type) || own.has(chainHash) || isWhollyOwn(boardFolderPath);
}

/** Whether all that lies on the board counts as the operator's. */
export function isWhollyOwn(boardFolderPath: string): boolean {
  return file === undefined || isEarlierBoard(boardFolderPath);
}

export function isEarlierBoard(boardFolderPath: string): boolean {
  return earlierBoards.size > 0 && earlierBoards.has(normalizedPath(boardFolderPath));
}

/**
 * Whoever made a board chose the paths in it. On Windows, looking at one on another computer signs the
 * operator in there, so he must have named that computer himself.
 */
export function mayLookAt(
  boardFolderPath: string,
  place: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const computer = platform === "win32" ? computerInPath(place) : undefined;
  if (file === undefined || computer === undefined || ownComputers.has(computer)) return true;
  if (computer === computerInPath(boardFolderPath)) return true;
  if (!isEarlierBoard(boardFolderPath)) return false;
  // `noteEarlierBoard` saves it.
  ownComputers.add(computer);
  return true;
}

/**
 * Called before the record is written, so that a crash can't leave it without its note. True if it
 * names a computer for the first time.
 */
export async function noteOwnOrder(record: JsonObject, chainHash: string): Promise<boolean> {
  if (!isKeeper) return false;
  if (ORDERS.has(record.type)) {
    own.add(chainHash);
    await save();
  }
  const copy = membersOf(record.pin).sandboxWorkspace;
  return await noteOwnPlace(record.type === "agent_config" ? record.launchCwd : copy);
}

/** The operator has named this place. True if its computer is new. */
export async function noteOwnPlace(place: unknown): Promise<boolean> {
  const computer = computerInPath(textOrEmpty(place));
  if (!isKeeper || computer === undefined || ownComputers.has(computer)) return false;
  ownComputers.add(computer);
  await save();
  return true;
}

/** From now on, only what this profile writes there is the operator's. */
export async function noteEarlierBoard(
  boardFolderPath: string,
  records: readonly BoardEventRecord[],
): Promise<void> {
  if (!isKeeper || earlierBoards.size === 0) return;
  if (placesOf(boardFolderPath).filter((place) => earlierBoards.delete(place)).length === 0) return;
  for (const { type, chainHash } of records) if (ORDERS.has(type)) own.add(chainHash);
  await save();
}

/** It may have been opened through a link. */
function placesOf(boardFolderPath: string): string[] {
  const names = [boardFolderPath, realOrResolved(boardFolderPath)];
  return names.map((name) => normalizedPath(name));
}

/** Whether it is settled whose the board is, so that the operator isn't asked. */
export async function isSettledBoard(
  boardFolderPath: string,
  records: readonly BoardEventRecord[],
): Promise<boolean> {
  const [first] = records;
  if (file === undefined || settledBoards.has(first?.chainHash ?? "")) return true;
  const isKnownPlace = placesOf(boardFolderPath).some((place) => settledBoards.has(place));
  // Another board may take its place later.
  if (isKnownPlace && first) await settleBoard(boardFolderPath, records);
  return isKnownPlace;
}

/**
 * `own` are the records that the operator said are his. A rule that makes the guard milder needs a
 * confirmation of its own.
 */
export async function settleBoard(
  boardFolderPath: string,
  [first]: readonly BoardEventRecord[],
  ownRecords: readonly BoardEventRecord[] = [],
): Promise<void> {
  if (!isKeeper) return;
  const [place = "", ...others] = placesOf(boardFolderPath);
  for (const each of [place, ...others]) settledBoards.delete(each);
  settledBoards.add(first?.chainHash ?? place);
  for (const { type, chainHash } of ownRecords) {
    if (ORDERS.has(type) && type !== "guard_settings") own.add(chainHash);
  }
  await save();
}

function save(): Promise<void> {
  return changes.run("file", async () => {
    if (file === undefined) return;
    await writeProfileFile(file, {
      orders: [...own],
      boards: [...earlierBoards],
      settled: [...settledBoards],
      computers: [...ownComputers],
    });
  });
}
