import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { addTo } from "../../../common/lib/groups.js";
import { membersOf, textOrEmpty } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import type { PreparedWorkspace } from "../../copies/agentBridge.js";
import { boardOfCopy, noteBoardOfCopy } from "../../copies/worktreeLifecycle.js";
import { isSettled } from "../../platform/fileVersion.js";
import { canonicalLockPath } from "../../record/appendLock.js";
import { isStartedBoard } from "../../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { orNull } from "../../repository/git/answers.js";
import { branchMadeAt } from "../../repository/git/branchAge.js";
import { commitAt } from "../../repository/git/headCommit.js";
import { walkWithSecondLook } from "./secondLook.js";

/**
 * Boards can share a repository, and every board has a first task. So a copy belongs to the board
 * that last started a task in it. The copy's marker names that board's folder, but only the records
 * tell whose work it is: a board can be renamed, or restored beside a damaged one.
 */

/** The validated records of a board. */
type Records = readonly BoardEventRecord[];

interface Start {
  chainHash: string;
  at: string;
}

interface OtherHolder {
  board: string;
  /** It was copied from this board and continued the same work. */
  isSuccessor: boolean;
}

/**
 * The other board to which a copy belongs. Null if it is this board's, or nobody's. `copy` is the
 * real path, as dispatches record it, and `records` are this board's if the caller has read them.
 */
export async function otherHolderOf(
  copy: string,
  boardFolderPath: string,
  records?: Records,
): Promise<OtherHolder | null> {
  const board = await boardOfCopy(copy);
  const here = canonicalLockPath(boardFolderPath);
  if (board === undefined || board === here || !(await isStartedBoard(board))) return null;
  // It was moved, and a link leads there from its old place.
  if (canonicalLockPath(board) === here) return null;
  const own = startsIn(copy, records ?? (await recordsOf(boardFolderPath))).at(-1)?.chainHash;
  if (own === undefined) return { board, isSuccessor: false };
  const starts = startsIn(copy, await provenRecordsOf(board));
  // Until one of them continues, a board and its copy can both use what they have in common.
  if (starts.length === 0 || own === starts.at(-1)?.chainHash) return null;
  return { board, isSuccessor: starts.some(({ chainHash }) => chainHash === own) };
}

/** Refuses a copy that belongs to another board. */
export async function assertOwnCopy(
  copy: string,
  boardFolderPath: string,
  records?: Records,
): Promise<void> {
  const other = await otherHolderOf(copy, boardFolderPath, records);
  if (other === null) return;
  const advice = other.isSuccessor ? "Continue there" : "Start the task again to make a new copy";
  throw new Error(
    `the isolated copy ${copy} belongs to the board ${other.board} now, which has a task of the same number. ${advice}.`,
  );
}

interface LaneBranch {
  /** The top folder of the repository. */
  repository: string;
  branch: string;
  copy: string;
}

/**
 * Whether another board has made a lane's branch anew since this one last started a task there. It
 * tells what the copy can't once that is gone.
 */
export async function isBranchOfOther(
  { repository, branch, copy }: LaneBranch,
  boardFolderPath: string,
  records?: Records,
): Promise<boolean> {
  if (existsSync(copy)) return false;
  const madeAt = await branchMadeAt(repository, branch);
  const own = records ?? (await recordsOf(boardFolderPath));
  const started = startsIn(copy, own).at(-1);
  if (madeAt === null || !started || madeAt <= Date.parse(started.at)) return false;
  // The operator may have put work of this board back there.
  const tip = orNull(await commitAt(repository, `refs/heads/${branch}`));
  return tip === null || !own.some(({ workspaceHead }) => workspaceHead === tip);
}

const claims = createKeyedQueue();

/** Marks a copy as this board's, or refuses one that belongs to another. */
export function claimCopy(
  copy: string,
  boardFolderPath: string,
  { repo, branch }: Pick<PreparedWorkspace, "repo" | "branch">,
): Promise<void> {
  return claims.run(copy, async () => {
    const other = await otherHolderOf(copy, boardFolderPath);
    if (other !== null) {
      throw new RefusalError(
        "AGENT_NOT_STARTED",
        `Nothing was started: the isolated copy ${copy} belongs to the board ${other.board}, which has this task too. Continue there or, once its work is merged, run “git worktree remove ${path.basename(copy)}” and “git branch --delete ${branch}” in ${repo}, then start again.`,
      );
    }
    await noteBoardOfCopy(copy, canonicalLockPath(boardFolderPath));
  });
}

/** Whoever calls may hold the board's lock. */
async function recordsOf(boardFolderPath: string): Promise<Records> {
  return (await walkAnchoredEventChain(eventPathOf(boardFolderPath))).chained;
}

/**
 * None if the other board's record doesn't verify: then it proves nothing against this one. A board
 * that a crash has damaged often still has the lock of that time, and a second look would wait for it
 * each time. Where nobody has written lately, the first look tells the same.
 */
async function provenRecordsOf(board: string): Promise<Records> {
  const eventPath = eventPathOf(board);
  const status = await stat(eventPath, { bigint: true }).catch(() => null);
  const look = status && !isSettled(status) ? walkWithSecondLook : walkAnchoredEventChain;
  const walk = await look(eventPath).catch(() => undefined);
  return walk?.anchorValid ? walk.chained : [];
}

/** The dispatches that used a copy, oldest first. */
function startsIn(copy: string, records: Records): readonly Start[] {
  return startsByCopy(records).get(copy) ?? [];
}

const startsByCopy = rememberedWithWalk(
  (records: Records): ReadonlyMap<string, readonly Start[]> => {
    const starts = new Map<string, Start[]>();
    for (const { type, pin, chainHash, at } of records) {
      const copy = type === "dispatch" && membersOf(pin).sandboxWorkspace;
      if (typeof copy === "string") addTo(starts, copy, { chainHash, at: textOrEmpty(at) });
    }
    return starts;
  },
);
