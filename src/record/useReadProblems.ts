/*
 * Gathers the failures of two sources, the record's own reads and the board's state, into one list
 * with a matching retry for each. The order is fixed: project log, board, single task files, task
 * rows. An empty list means that none of these reads reports a problem.
 */
import { boardReadErrorMessage } from "../board/boardStatus.js";
import { useBoard } from "../board/useBoard.js";
import type { UserMessage } from "../lib/userMessage.js";
import { projectProblem, taskFilesProblem, taskRowsProblem } from "./readProblems.js";
import type { ChainRecords } from "./recordRows.js";

interface ReadProblem {
  message: UserMessage;
  onRetry: () => void;
  /** The message doesn't interrupt a screen reader. */
  isQuiet?: boolean;
}

/** Lists every read that failed, so that nobody takes an incomplete list for a complete one. */
export function useReadProblems(chain: ChainRecords): ReadProblem[] {
  const error = useBoard((board) => board.error);
  const scanErrors = useBoard((board) => board.scanErrors);
  const unparseable = useBoard((board) => board.unparseable);
  const refreshBoard = useBoard((board) => board.refresh);
  const rescan = () => void refreshBoard();

  const problems: ReadProblem[] = [];
  if (chain.error !== null) {
    // The second argument tells whether older rows are still on show. projectRows is null for an
    // empty project too, so zero rows count as none.
    const message = projectProblem(chain.error, chain.projectRows !== null);
    problems.push({ message, onRetry: chain.refresh });
  }
  if (error !== null) {
    problems.push({ message: boardReadErrorMessage(error), onRetry: rescan });
  }
  // Files that couldn't be read and files that couldn't be parsed get the same shape, so that one
  // message covers them all.
  const files = [
    ...scanErrors,
    ...unparseable.map(({ filename, reason }) => ({ filename, message: reason })),
  ];
  if (files.length > 0) {
    problems.push({ message: taskFilesProblem(files), onRetry: rescan, isQuiet: true });
  }
  if (chain.tasksError !== null) {
    const message = taskRowsProblem(chain.tasksError, chain.taskRows !== null);
    problems.push({ message, onRetry: chain.refresh });
  }
  return problems;
}
