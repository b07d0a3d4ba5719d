import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type KeyedRead, useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { useWindowFocus } from "../lib/useWindowFocus.js";
import { returnIdOf } from "./laneRecords.js";
import { latestVerifyOnPin, trustedDispatchPin } from "./verifyState.js";

export interface ReturnedLane {
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  taskId: string;
  /** Null if the task has no known lane. */
  agentId: string | null;
}

export interface LaneDiffRead extends KeyedRead<LaneDiff> {
  /** Whether the lane has an isolated copy. */
  hasCopy: boolean;
}

/**
 * The changes that git finds in the lane's isolated copy. They are read again after each dispatch,
 * return, check and merge, when git finds newer commits, and when the operator returns to a conflict.
 */
export function useLaneDiff(lane: ReturnedLane): LaneDiffRead {
  const { ops, boardFolderPath, taskId, agentId } = lane;
  const pin = agentId ? trustedDispatchPin(ops, taskId, agentId) : null;
  const workspacePath = pin?.ok ? pin.workspacePath : null;
  const bridge = getTavrinBridge();
  const dispatchId = pin?.ok ? pin.dispatchId : null;
  const work =
    workspacePath && boardFolderPath && bridge
      ? JSON.stringify([
          boardFolderPath,
          taskId,
          workspacePath,
          dispatchId,
          returnIdOf(ops, taskId, agentId),
        ])
      : null;
  // Before a check, the operator may have committed what the agent couldn't, and the agent may
  // commit after it. Work on another branch can be moved to the lane's.
  const {
    chainPosition: checkedAt,
    hasNewCommits,
    isOffBranch,
  } = (agentId && latestVerifyOnPin(ops, taskId, agentId)) || {};
  // He may also merge by hand.
  const isMerged = ops?.acceptedTasks.some(
    (task) => task.taskId === taskId && task.fate.kind === "merged",
  );
  const read = useKeyedBridgeRead(
    work && [checkedAt, hasNewCommits, isOffBranch, isMerged, work].join(" "),
    async (key) => {
      if (!workspacePath || !boardFolderPath || !bridge) {
        throw new Error("There is no copy to read.");
      }
      if (shown.get(workspacePath)?.work !== work) shown.set(workspacePath, { work });
      const diff = await readOnce(key, () =>
        bridge.laneDiff({ workspacePath, boardFolderPath, taskId }),
      );
      if (shown.get(workspacePath)?.work === work) {
        shown.set(workspacePath, { work, commit: diff.commit });
      }
      return diff;
    },
    { identity: () => work },
  );
  useWindowFocus(() => {
    // He may have settled it in a terminal. After an accept, the merge looks for itself.
    const isAccepted = ops?.acceptedTasks.some((task) => task.taskId === taskId);
    if (read.value?.conflicts.length && !isAccepted) read.refresh();
  });
  return { ...read, hasCopy: workspacePath !== null };
}

const underWay = new Map<string, Promise<LaneDiff>>();

/** Several parts of a page ask at the same moment, and in a large repository git takes long. */
function readOnce(key: string, read: () => Promise<LaneDiff>): Promise<LaneDiff> {
  const begun = underWay.get(key) ?? read().finally(() => underWay.delete(key));
  underWay.set(key, begun);
  return begun;
}

/** What the page has shown last of each copy. `work` stands for the agent's return. */
const shown = new Map<string, { work: string | null; commit?: string }>();

/**
 * The commit whose changes the page has shown last, if git has found those of the newest return. Each
 * part of the page reads them when it comes on screen, and the agent can commit in between.
 */
export function shownCommitOf(workspacePath: string | null): string | undefined {
  return workspacePath === null ? undefined : shown.get(workspacePath)?.commit;
}
