import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { UnknownBoard } from "../../common/board/opsSnapshot.js";
import type { RecordType } from "../../common/board/recordTypes.js";
import { type JsonObject, membersOf, textOrEmpty, textsIn } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { computerInPath, normalizedPath } from "../platform/paths.js";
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
/** The ids of the boards about which the operator was asked. */
let askedBoards = new Set<string>();
/** The computers on the network that he has named as places of work. Only Windows needs them. */
let ownComputers = new Set<string>();
const changes = createKeyedQueue();

/**
 * `boardsOfPage` is asked only if an earlier version kept no such file, or if it is damaged.
 * Otherwise all of the operator's agents would have to start anew.
 */
export async function keepOwnOrders(
  dataFolder: string,
  boardsOfPage: () => Promise<readonly string[]>,
): Promise<void> {
  file = fileIn(dataFolder);
  isKeeper = true;
  if (await readOwnOrders(file)) return;
  try {
    earlierBoards = new Set((await boardsOfPage()).map((board) => normalizedPath(board)));
    await save();
  } catch (error) {
    console.warn("[orders]", error);
  }
}

/** For a tool that an agent starts, before each look at a board. The file may be out of its reach. */
export async function followOwnOrders(dataFolder: string): Promise<void> {
  isKeeper = false;
  const kept = fileIn(dataFolder);
  file = (await readOwnOrders(kept)) ? kept : undefined;
}

function fileIn(dataFolder: string): string {
  return path.join(dataFolder, "own-orders.json");
}

/** False if there is no file that can be read. */
async function readOwnOrders(kept: string): Promise<boolean> {
  const content = await readProfileFile(kept);
  own = new Set(textsIn(content?.orders));
  earlierBoards = new Set(textsIn(content?.boards));
  askedBoards = new Set(textsIn(content?.asked));
  ownComputers = new Set(textsIn(content?.computers));
  return content !== undefined;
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
  if (!isKeeper || !earlierBoards.delete(normalizedPath(boardFolderPath))) return;
  for (const { type, chainHash } of records) if (ORDERS.has(type)) own.add(chainHash);
  await save();
}

/** Undefined if the operator has given orders on the board, or was asked whether it is his. */
export function unknownBoardOf(
  boardFolderPath: string,
  records: readonly BoardEventRecord[],
): UnknownBoard | undefined {
  const id = records[0]?.chainHash ?? normalizedPath(boardFolderPath);
  const isKnown = askedBoards.has(id) || records.some(({ chainHash }) => own.has(chainHash));
  if (file === undefined || isKnown) return undefined;
  // What makes the guard milder needs a confirmation of its own.
  const orders = records.filter(({ type }) => ORDERS.has(type) && type !== "guard_settings");
  return { id, orders: orders.map(({ chainHash }) => chainHash) };
}

/** The operator says that these orders are his, or was asked about a board. */
export async function noteAnswer(orders: readonly string[], board?: string): Promise<void> {
  for (const hash of orders) own.add(hash);
  if (board !== undefined) askedBoards.add(board);
  await save();
}

function save(): Promise<void> {
  return changes.run("file", async () => {
    if (file === undefined) return;
    const [orders, boards, asked] = [[...own], [...earlierBoards], [...askedBoards]];
    await writeProfileFile(file, { orders, boards, asked, computers: [...ownComputers] });
  });
}
