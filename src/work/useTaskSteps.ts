import type { TaskStep } from "../../common/board/taskSteps.js";
import { useBoard } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";

const NONE: readonly TaskStep[] = [];

/** What the record tells of a task. It is read again whenever the record has a new entry. */
export function useTaskSteps(boardFolderPath: string | null, taskId: string): readonly TaskStep[] {
  const head = useBoard(({ opsSnapshot }) => opsSnapshot?.chainHeadHash);
  const bridge = getTavrinBridge();
  const task = boardFolderPath && head && bridge ? `${boardFolderPath} ${taskId}` : null;
  const { value } = useKeyedBridgeRead(
    task && `${head} ${task}`,
    async () =>
      (await bridge?.readTaskSteps({ boardFolderPath: boardFolderPath ?? "", taskId })) ?? [],
    { identity: () => task },
  );
  return value ?? NONE;
}
