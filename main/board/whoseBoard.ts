import { textsIn } from "../../common/lib/json.js";
import { realOrResolved } from "../platform/paths.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { isEarlierBoard, noteEarlierBoard, settleBoard } from "../record/ownOrders.js";
import { knowRepository, unknownRepositoriesIn } from "../repository/knownRepositories.js";
import { requestObject } from "./packets/packetRequest.js";

/**
 * All that an earlier version left on the operator's boards is his. It is noted when such a board is
 * first read, before git looks at the copies that its record names.
 */
export async function takeOverEarlierBoard(board: string): Promise<void> {
  // It may have been opened through a link.
  if (![board, realOrResolved(board)].some(isEarlierBoard)) return;
  const walk = await walkAnchoredEventChain(eventPathOf(board)).catch(() => null);
  if (!walk?.valid || !walk.anchorValid) return;
  for (const { folder } of await unknownRepositoriesIn(walk.chained)) await knowRepository(folder);
  await noteEarlierBoard(board, walk.chained);
}

/**
 * The operator says once whether a board is his that this profile doesn't know. If so, the
 * repositories that he was shown are his, and all orders that were on the record then.
 */
export async function answerWhoseBoard(input: unknown): Promise<void> {
  const answer = requestObject("answerWhoseBoard", input);
  const board = requireBoardPath(answer.boardFolderPath, "answerWhoseBoard");
  const { chained } = await walkAnchoredEventChain(eventPathOf(board));
  const shown = chained.findIndex(({ chainHash }) => chainHash === answer.chainHeadHash) + 1;
  if (answer.chainHeadHash !== undefined && shown === 0) {
    throw new Error(`Another board lies at ${board} now. Open it again.`);
  }
  const isOwn = answer.isOwn === true;
  for (const folder of isOwn ? textsIn(answer.repositories) : []) await knowRepository(folder);
  await settleBoard(board, chained, isOwn ? chained.slice(0, shown) : []);
}
