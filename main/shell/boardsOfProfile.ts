import { membersOf, parseJson, textOrAbsent } from "../../common/lib/json.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../../common/shell/pageValues.js";
import type { PageValues } from "./pageValues.js";

/** The boards that the page knows: the one that is open, and those of projects. */
export async function boardsOfProfile(pageValues: PageValues): Promise<string[]> {
  const { values } = await pageValues.load();
  const boards = values.map(([key, text]) =>
    key === BOARD_FOLDER_STORAGE_KEY
      ? text
      : textOrAbsent(membersOf(parseJson(text)).boardFolderPath),
  );
  return [...new Set(boards.flatMap((board) => board || []))];
}
