import { createStore } from "zustand/vanilla";
import type { TavrinBridge } from "../../common/bridge.js";
import { boardClient } from "../board/useBoard.js";
import { partOfNotes } from "./keptNotes.js";
import { type OpenBoard, receivedWords, type TaskWords, takeAsOwn } from "./receivedWords.js";

/** What a board brings that this profile doesn't know. */
interface BoardQuestion {
  folderPath: string;
  repositories: readonly string[];
  /** By task. */
  words: ReadonlyMap<string, TaskWords>;
  /** Whether it is the operator's. Null if he puts his answer off. */
  answer: (isOwn: boolean | null) => void;
}

/** The page may not be drawn yet when it is asked. */
export const boardQuestion = createStore<{ open?: BoardQuestion }>()(() => ({}));

function ask(question: Omit<BoardQuestion, "answer">): Promise<boolean | null> {
  return new Promise((resolve) => {
    const answer = (isOwn: boolean | null) => {
      boardQuestion.setState({}, true);
      resolve(isOwn);
    };
    boardQuestion.setState({ open: { ...question, answer } }, true);
  });
}

/**
 * Asks once, when a board is opened, whether it is the operator's. Call this when its words were
 * received. False if he hasn't answered.
 */
export async function askWhoseBoard(
  bridge: Pick<TavrinBridge, "answerWhoseBoard">,
  { folderPath, opsSnapshot: ops }: OpenBoard,
): Promise<boolean> {
  if (!ops.isUnknownBoard) return true;
  const words = receivedWords.getState().waiting;
  const repositories = ops.unknownRepositories?.map(({ folder }) => folder) ?? [];
  const isEmpty =
    words.size === 0 &&
    repositories.length === 0 &&
    !ops.laneAssignments.some(({ isOthers }) => isOthers);
  const isOwn = isEmpty ? false : await ask({ folderPath, repositories, words });
  if (isOwn === null) return false;
  const { chainHeadHash } = ops;
  await bridge.answerWhoseBoard({
    boardFolderPath: folderPath,
    isOwn,
    chainHeadHash,
    repositories,
  });
  // Orders are his by their records now, and needn't go out as messages too.
  const orders = new Set(ops.othersOrders?.map(({ id }) => id));
  if (isOwn) {
    takeAsOwn(
      new Map(
        Array.from(words, ([taskId, { notes, ...task }]) => [
          taskId,
          { ...task, notes: partOfNotes(notes, ({ id }) => !orders.has(id)) },
        ]),
      ),
    );
  }
  await boardClient.getState().refresh();
  return true;
}
