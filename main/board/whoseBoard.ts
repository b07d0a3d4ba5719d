import { membersOf, textOrAbsent, textsIn } from "../../common/lib/json.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { isEarlierBoard, noteAnswer, noteEarlierBoard } from "../record/ownOrders.js";
import { knowRepository, unknownRepositoriesIn } from "../repository/knownRepositories.js";

/**
 * All that an earlier version left on the operator's boards is his. It is noted when such a board is
 * first read, before git looks at the copies that its record names.
 */
export async function takeOverEarlierBoard(board: string): Promise<void> {
  if (!isEarlierBoard(board)) return;
  const walk = await walkAnchoredEventChain(eventPathOf(board)).catch(() => null);
  if (!walk?.anchorValid) return;
  for (const { folder } of await unknownRepositoriesIn(walk.chained)) await knowRepository(folder);
  await noteEarlierBoard(board, walk.chained);
}

/** The operator says what is his of what a board brought. */
export async function takeAsOwn(input: unknown): Promise<void> {
  const { repositories, orders, board } = membersOf(input);
  for (const folder of textsIn(repositories)) await knowRepository(folder);
  await noteAnswer(textsIn(orders), textOrAbsent(board));
}
