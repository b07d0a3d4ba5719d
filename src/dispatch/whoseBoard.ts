import { createStore } from "zustand/vanilla";
import { type OpenBoard, receivedWords, takeAsOwn, type WordsByTask } from "./receivedWords.js";

/** What a board brings that this profile doesn't know. */
interface BoardQuestion {
  folderPath: string;
  repositories: readonly string[];
  words: WordsByTask;
  /** Whether it is the operator's. Null if he puts his answer off. */
  answer: (isOwn: boolean | null) => void;
}

/** The page may not be drawn yet when it is asked. */
export const boardQuestion = createStore<{ open?: BoardQuestion }>()(() => ({}));

/**
 * Asks once, when a board is opened, whether it is the operator's. Call this when its words were
 * received. False if no answer was noted.
 */
export async function askWhoseBoard({ folderPath, opsSnapshot }: OpenBoard): Promise<boolean> {
  const { unknownBoard, unknownRepositories = [] } = opsSnapshot;
  const words = receivedWords.getState().waiting;
  const repositories = unknownRepositories.map(({ folder }) => folder);
  const orders = unknownBoard?.orders ?? [];
  if (!unknownBoard || words.size + repositories.length + orders.length === 0) return true;
  const isOwn = await new Promise<boolean | null>((answer) => {
    boardQuestion.setState({ open: { folderPath, repositories, words, answer } }, true);
  });
  boardQuestion.setState({}, true);
  if (isOwn === null) return false;
  const board = unknownBoard.id;
  return await (isOwn ? takeAsOwn({ board, orders, repositories }, words) : takeAsOwn({ board }));
}
