import path from "node:path";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { type BoardEffects, realEffects } from "./effects.js";
import type { EventChainWalk } from "./eventChain.js";

/**
 * When a board's disk goes away, its record reads like that of a new board. This process therefore
 * remembers where it saw entries, so that nothing begins a second record there.
 */

/** For each board with entries, the folder of its record, as the file system knows it. */
const seen = new Map<string, string>();

/**
 * Whether the log has no entries because it is away. A log that was removed from its folder isn't:
 * the operator may go on with a new one.
 */
export async function isRecordAway(
  eventPath: string,
  { length }: EventChainWalk,
  effects: BoardEffects = realEffects,
): Promise<boolean> {
  const board = eventChainBoardRoot(eventPath);
  const { dir: folder, base: log } = path.parse(eventPath);
  if (length > 0) {
    const present = await identityOf(folder, effects);
    if (present !== undefined) seen.set(board, present);
    return false;
  }
  const known = seen.get(board);
  if (known === undefined) return false;
  // Asking for the log alone couldn't tell whether it is missing or its whole folder.
  const names = await effects.files.readdir(folder).catch(() => undefined);
  const isRemoved = names && !names.includes(log) && (await identityOf(folder, effects)) === known;
  return !isRemoved;
}

async function identityOf(folder: string, effects: BoardEffects): Promise<string | undefined> {
  return effects.files.stat(folder, { bigint: true }).then(
    ({ dev, ino }) => `${dev}:${ino}`,
    () => undefined,
  );
}

/** Lets a new record begin in a folder that the operator has just chosen for a board. */
export function allowNewRecord(boardFolderPath: string): void {
  seen.delete(path.resolve(boardFolderPath));
}
