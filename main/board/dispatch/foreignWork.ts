import path from "node:path";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { canonicalLockPath } from "../../record/appendLock.js";
import { isStartedBoard } from "../../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { required } from "../../repository/git/answers.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { runGit } from "../../repository/git/runner.js";
import type { PreparedWorkspace } from "../../verify/agentBridge.js";
import { readContentBeyond } from "../../verify/copyContent.js";
import { boardOfCopy, noteBoardOfCopy } from "../../verify/worktreeLifecycle.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";

const claims = createKeyedQueue();

/**
 * Marks a copy as belonging to this board, or refuses one that belongs to another. Copies are named
 * after agent and task number, and every board has a first task. Without this check, another
 * board's work would pass for this one's.
 */
export function claimCopy(
  copy: PreparedWorkspace,
  boardFolderPath: string,
  taskId: string,
  agentId: string,
): Promise<void> {
  const { workspace, branch } = copy;
  return claims.run(workspace, async () => {
    const board = canonicalLockPath(boardFolderPath);
    const holder = await boardOfCopy(workspace);
    if (holder === board) return;
    const start = await lastStart(board, taskId, agentId);
    if (holder !== undefined && (await isStartedBoard(holder))) {
      const startThere = await lastStart(holder, taskId, agentId).catch(() => undefined);
      if (start === undefined || startThere !== start) {
        throw notStarted(
          `the isolated copy ${workspace} belongs to the board ${holder}, which has a ${taskId} too. Once its work is merged, run “git worktree remove ${path.basename(workspace)}” and “git branch --delete ${branch}” in ${copy.repo}, then start again.`,
        );
      }
    }
    if (start === undefined) await refuseForeignWork(copy, taskId);
    await noteBoardOfCopy(workspace, board);
  });
}

function notStarted(reason: string): RefusalError {
  return new RefusalError("AGENT_NOT_STARTED", `Nothing was started: ${reason}`);
}

/**
 * The hash of the newest dispatch of a task to an agent. If two boards have the same one, they are
 * copies of each other, and neither has dispatched the task again.
 */
async function lastStart(
  boardFolderPath: string,
  taskId: string,
  agentId: string,
): Promise<string | undefined> {
  const { chained } = await walkAnchoredEventChain(eventPathOf(boardFolderPath));
  return chained.findLast(
    (record) =>
      record.type === "dispatch" && record.taskId === taskId && dispatchedAgent(record) === agentId,
  )?.chainHash;
}

/** Refuses a copy that already contains work if this board never gave the task to the agent. */
async function refuseForeignWork(
  { repo, workspace, branch, created, hasEarlierBranch }: PreparedWorkspace,
  taskId: string,
): Promise<void> {
  if (!hasEarlierBranch) return;
  const commit = required(await headCommit(workspace));
  const elsewhere = ["HEAD", `--exclude=${branch}`, "--branches", `--exclude=*/${branch}`];
  const ofItsOwn = ["rev-list", "--max-count=1", commit, "--not", ...elsewhere, "--remotes"];
  const isWorkedIn =
    (await runGit(repo, ofItsOwn)) !== "" ||
    (!created && (await readContentBeyond({ folder: workspace, commit })).length > 0);
  if (!isWorkedIn) return;
  throw notStarted(
    `the isolated copy ${workspace} already holds work that this board never asked for, probably that of another board's ${taskId}. Merge the branch ${branch}, or remove the copy and its branch with git, then start again.`,
  );
}
