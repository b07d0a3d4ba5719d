import { membersOf, parseJson, textOrAbsent } from "../../common/lib/json.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../../common/shell/pageValues.js";
import { bounded } from "../platform/deadlines.js";
import { isStartedBoard } from "../record/boardPathSafety.js";
import type { PageValues } from "./pageValues.js";

/** The window waits for this, and a network drive may not answer. */
const LOOK_WITHIN_MS = 1000;

/** The boards that the page knows: the one that is open, and those of projects. */
export async function boardsOfProfile(pageValues: PageValues): Promise<string[]> {
  const { values } = await pageValues.load();
  const named = values.flatMap(([key, text]) => {
    const board = membersOf(parseJson(text)).boardFolderPath;
    return (key === BOARD_FOLDER_STORAGE_KEY ? text : textOrAbsent(board)) || [];
  });
  const boards = [...new Set(named)];
  // Another board may take the place of one that was deleted.
  const look = (board: string) => bounded(() => isStartedBoard(board), LOOK_WITHIN_MS);
  const areThere = await Promise.all(boards.map(look));
  return boards.filter((_, index) => areThere[index] !== false);
}
