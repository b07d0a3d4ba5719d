import path from "node:path";
import { sweepAbandonedFiles } from "../platform/abandonedFiles.js";
import { placeOnBoard } from "./boardPathSafety.js";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { realEffects } from "./effects.js";

/** Files that a writer left when it was killed. The number in the name is its process id. */
const BOARD_TEMP_FILE =
  /^(?:events\.jsonl\.(?:append\.lock|clear\.lock|torn-[A-Za-z0-9]+-[0-9a-f]{6})|events\.head\.json|\.corvane-events\.(?:head|era)\.json)\.tmp-(\d+)-[0-9a-f]{8}$/;
const PACKET_TEMP_FILE = /\.[mM][dD]\.tmp-(\d+)-[0-9a-f]{8}$/;

/**
 * Deletes abandoned temporary files of the record and of task packets, and returns how many. Never
 * touches a lock file.
 */
export async function sweepStaleTempFiles(
  eventPath: string,
  effects = realEffects,
): Promise<number> {
  let deleted = 0;
  const board = eventChainBoardRoot(eventPath);
  const patterns = new Map([
    [path.dirname(eventPath), BOARD_TEMP_FILE],
    [board, BOARD_TEMP_FILE],
    [path.join(board, "queue"), PACKET_TEMP_FILE],
  ]);
  for (const [folder, pattern] of patterns) {
    try {
      deleted += await sweepAbandonedFiles(placeOnBoard(board, folder), pattern, effects);
    } catch {
      // The folder is a link that leads out of the board.
    }
  }
  return deleted;
}
