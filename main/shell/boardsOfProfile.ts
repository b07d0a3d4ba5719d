import path from "node:path";
import { membersOf, parseJson, textOrAbsent } from "../../common/lib/json.js";
import { BOARD_FOLDER_STORAGE_KEY, DEFAULT_REPO_KEY } from "../../common/shell/pageValues.js";
import { readOwnershipMarker } from "../copies/worktreeLifecycle.js";
import { bounded } from "../platform/deadlines.js";
import { isStartedBoard } from "../record/boardPathSafety.js";
import { linkedWorktrees } from "../repository/git/folders.js";
import type { PageValues } from "./pageValues.js";

/** The window waits for this, and a repository can lie on a drive that doesn't answer. */
const REPOSITORY_WITHIN_MS = 2000;

/**
 * The boards on which the operator has worked with this profile. The page keeps the one that is open,
 * and those of projects. For others, the copies in his repositories tell for which boards they were
 * made.
 */
export async function boardsOfProfile(pageValues: PageValues): Promise<string[]> {
  const { values } = await pageValues.load();
  const boards = new Set<string>();
  const repositories = new Set<string>();
  for (const [key, text] of values) {
    const { boardFolderPath, source } = membersOf(parseJson(text));
    const board = key === BOARD_FOLDER_STORAGE_KEY ? text : textOrAbsent(boardFolderPath);
    const repository = key === DEFAULT_REPO_KEY ? text : textOrAbsent(membersOf(source).target);
    if (board) boards.add(board);
    if (repository && path.isAbsolute(repository)) repositories.add(repository);
  }
  const look = () => Promise.all([...repositories].map(boardsOfCopies));
  const found = await bounded(look, REPOSITORY_WITHIN_MS);
  return [...new Set([...boards, ...(typeof found === "symbol" ? [] : found.flat())])];
}

async function boardsOfCopies(repository: string): Promise<string[]> {
  const copies = await linkedWorktrees(repository).catch(() => []);
  const markers = await Promise.all(copies.map(({ own }) => readOwnershipMarker(own)));
  const boards = [...new Set(markers.flatMap((marker) => marker?.board ?? []))];
  const areStarted = await Promise.all(boards.map((board) => isStartedBoard(board)));
  return boards.filter((_, index) => areStarted[index]);
}
