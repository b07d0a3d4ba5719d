import type { TavrinBridge } from "../../common/bridge.js";
import { boardClient } from "../board/useBoard.js";
import { createQuestions } from "../lib/questions.js";
import { partOfNotes } from "./keptNotes.js";
import { type OpenBoard, receivedWords, type TaskWords, takeAsOwn } from "./receivedWords.js";

/** What a board brings that this profile doesn't know. */
export interface BoardQuestion {
  folderPath: string;
  repositories: readonly string[];
  /** By task. */
  words: ReadonlyMap<string, TaskWords>;
}

/** Whether it is the operator's. Null if he puts his answer off. */
export const boardQuestions = createQuestions<BoardQuestion, boolean | null>();

/**
 * Asks once, when a board is opened, whether it is the operator's. Call this when its words were
 * received. False if nobody has answered.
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
  const isOwn = isEmpty ? false : await boardQuestions.ask({ folderPath, repositories, words });
  if (typeof isOwn !== "boolean" || boardClient.getState().folderPath !== folderPath) return false;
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
