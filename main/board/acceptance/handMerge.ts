import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type {
  AcceptedFate,
  AcceptedTask,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { isAcceptOf } from "../../../common/board/standing.js";
import { requireString } from "../../../common/lib/signalText.js";
import { isLaneBranch, isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { readContentBeyond } from "../../copies/copyContent.js";
import type { CopyAtCommit } from "../../copies/copyView.js";
import { isNothingToMerge } from "../../merging/laneHistory.js";
import { commitBeforeMove } from "../../merging/movedBranch.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { requireBoardPath } from "../../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { orNull, required } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { mergeBase } from "../../repository/git/mergeBase.js";
import type { FoundCommit, MergedCommits } from "../../repository/git/mergedCommits.js";
import { readWorktrees } from "../../repository/git/worktrees.js";
import { canonicalTaskId } from "../lanes/fields.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { requestObject } from "../packets/packetRequest.js";
import { acceptedTasksOf, acceptsOf } from "./acceptedTasks.js";
import { noteFoundMerge } from "./foundMerges.js";
import { laneOriginIn } from "./pinnedDispatch.js";

/** Accepted work that isn't merged according to the record, and where it lies. */
export interface AcceptedLane {
  task: AcceptedTask;
  boardFolderPath: string;
  records: readonly BoardEventRecord[];
  /** The hash of the record that a merge is noted for. */
  noteId: string;
  copy: string;
  /** The lane's branch. */
  branch: string;
  /** Another board has made that branch anew. */
  isOthers: boolean;
  repository: string;
  /** The repository isn't at that place now. */
  isAway?: true;
  /** The newest checks of the copy. */
  verify: RecentVerify | undefined;
}

export interface BranchesNow extends Omit<MergedCommits, "commits"> {
  /** The accepted commit. Null if the record doesn't name it, or if git has it no longer. */
  work: FoundCommit | null;
  /** The last commit of the lane's branch. Null if that is gone. */
  tip: FoundCommit | null;
}

/** Finds out whether the operator has merged the work by hand, and notes it if it is certain. */
export async function lookForWork(lane: AcceptedLane, now: BranchesNow): Promise<AcceptedFate> {
  const { task, repository, records, copy } = lane;
  const origin = laneOriginIn(records, task.taskId, copy);
  const { work, tip } = now;
  const shared = work && tip && orNull(await mergeBase(repository, work.commit, tip.commit));
  const isNewer = tip?.commit !== work?.commit && (!work || shared === work.commit);
  // Every branch has the commit at which the lane began.
  const newer = isNewer && tip?.commit !== origin?.commit ? tip : null;
  const isEnded = task.endedAt !== undefined;
  const own = task.bringsNothing ? null : work;
  const candidates = isEnded ? [newer ?? (await leftOf(lane, now))] : [own, newer];
  for (const commit of candidates) {
    const found = commit && (await ifMerged(lane, { ...commit, origin }, now));
    if (found) return found;
  }
  if (isEnded) return { kind: "waits" };
  if (newer && !newer.isMerged) return { kind: isChecked(lane, newer) ? "waits" : "newCommits" };
  // An earlier version also accepted reports that nobody committed.
  if (!work || (task.bringsNothing && task.isEarlier)) return { kind: "nothingLeft" };
  if (task.bringsNothing) {
    // Work that was never committed can't be in any branch.
    const left = (await pathPresent(copy))
      ? await readContentBeyond({ folder: copy, commit: work.commit, origin })
      : [];
    return { kind: left.length > 0 ? "uncommitted" : "merged" };
  }
  if (work.commit === tip?.commit) return { kind: "waits" };
  const isBehind = tip === null || shared === tip.commit;
  if (!isBehind && !tip.isMerged) return { kind: "newCommits" };
  return { kind: "offBranch", way: await wayToBranch(lane, work.commit, isBehind) };
}

/** After a merge of newer work, the operator may have removed its branch and copy. */
async function leftOf({ copy }: AcceptedLane, { work, tip }: BranchesNow) {
  return tip === null && !(await pathPresent(copy)) ? work : null;
}

async function ifMerged(
  lane: AcceptedLane,
  { commit, isMerged, origin }: FoundCommit & Pick<CopyAtCommit, "origin">,
  { into, onto, isCheckedOut }: BranchesNow,
): Promise<AcceptedFate | null> {
  const { repository, copy } = lane;
  if (!isMerged) {
    const place = (await pathPresent(copy))
      ? { folder: copy }
      : { folder: repository, isOperators: true as const };
    // A squash can be told only from what he has checked out.
    if (!isCheckedOut || !(await isNothingToMerge({ ...place, commit, origin }))) return null;
    if (required(await headCommit(repository)) !== onto) throw new Error("The branch has changed.");
  }
  const branch = into ?? orNull(await currentBranch(repository)) ?? "HEAD";
  // He only looks at the work.
  if (branch === "HEAD" || isLaneBranch(branch)) return null;
  if (isCheckedOut) {
    // An agent has moved his branch there.
    const earlier = lane.task.onto ?? origin?.commit;
    if ((await commitBeforeMove(repository, branch, commit, earlier)) !== null) return null;
    if (await stands(lane)) await noteFoundMerge(lane.noteId);
  }
  return { kind: "merged" };
}

/** Git took a while, in which the operator can have sent the work back, or its agent returned. */
async function stands({ task, boardFolderPath }: AcceptedLane): Promise<boolean> {
  const { chained } = await walkAnchoredEventChain(eventPathOf(boardFolderPath));
  const { standing, outdated } = acceptsOf(chained);
  const now = (task.endedAt === undefined ? standing : outdated).get(task.taskId);
  return now?.chainPosition === task.chainPosition && now.endedAt === task.endedAt;
}

/** The operator says that his branch has the work that he accepted, where git can't tell. */
export async function noteToldMerge(input: unknown): Promise<void> {
  const request = requestObject("noteHandMerge", input);
  const board = requireBoardPath(request.boardFolderPath, "noteHandMerge");
  const taskId = canonicalTaskId(requireString(request.taskId, "taskId"));
  const agent = requireString(request.agentId, "agentId");
  const { anchorValid, chained } = await walkWithSecondLook(eventPathOf(board));
  const accepted = anchorValid ? acceptedTasksOf(chained).get(taskId) : undefined;
  const record = accepted && chained[accepted.chainPosition - 1];
  if (!record || !isAcceptOf(accepted, agent)) {
    throw new Error(`Nothing was noted, because your accept of ${taskId} has ended.`);
  }
  await noteFoundMerge(record.chainHash);
}

/** For an accept that names no commit, the checks tell what it was about. */
function isChecked({ task, verify }: AcceptedLane, tip: FoundCommit): boolean {
  // Checks of a commit that isn't on the lane's branch don't tell whether that has changed.
  if (task.commit !== undefined) return false;
  return verify?.isOffBranch === true || (verify?.workspaceHead ?? tip.commit) === tip.commit;
}

/** Nothing is lost, because the operator's branch has all that the lane's would lose. */
async function wayToBranch(
  { branch, isOthers, repository }: AcceptedLane,
  commit: string,
  isBehind: boolean,
): Promise<Extract<AcceptedFate, { kind: "offBranch" }>["way"]> {
  if (isOthers || !isPlainInShell(branch)) return undefined;
  const holder = (await readWorktrees(repository)).find((worktree) => worktree.branch === branch);
  if (holder && !holder.prunable) {
    const move = isBehind ? "merge --ff-only" : "reset --keep";
    return { folder: holder.path, commands: [`${move} ${commit}`] };
  }
  // Git moves no branch that a deleted copy seems to use.
  const commands = [...(holder ? ["worktree prune"] : []), `branch -f ${branch} ${commit}`];
  return { folder: repository, commands };
}
