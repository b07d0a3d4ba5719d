import { RefusalError } from "../../../common/lib/refusals.js";
import { movedBranchText } from "../../../common/verify/laneDiff.js";
import { hasTrackedChanges } from "../../copies/copyContent.js";
import { isLaneHalfMerged } from "../../merging/halfMerged.js";
import { commitBeforeMove } from "../../merging/movedBranch.js";
import { required } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import {
  endCommittedMerge,
  unfinishedMessage,
  unfinishedOperation,
} from "../../repository/git/unfinished.js";

/** The lane's branch, and its last commit. */
interface Lane {
  laneBranch: string;
  laneHead: string;
}

/** Begins the line by which a merge of Ostrand's is recognised. */
export const MERGE_MARK = "Ostrand promotion: ";

function notReady(message: string): Error {
  return new RefusalError("REPOSITORY_NOT_READY", message);
}

/** To commit such a merge by hand would pass over the gate and the record. */
function cutShort(undo: string): Error {
  return notReady(
    `a merge of an agent's work into this repo hasn't ended, and its files are still there — if no hook of it runs any more, undo it with “${undo}”, which also discards what you have staged since, then merge again`,
  );
}

/**
 * The branch that receives the merge. Refuses a repository in which the merge would get mixed up
 * with other work.
 */
export async function readyBranch(
  repository: string,
  { laneBranch, laneHead }: Lane,
): Promise<string> {
  await endCommittedMerge(repository);
  const unfinished = await unfinishedOperation(repository);
  const undo = `git ${unfinished} --abort`;
  if (unfinished === "merge") {
    if ((await unfinishedMessage(repository)).includes(MERGE_MARK)) throw cutShort(undo);
    throw notReady(
      `a merge is already in progress in this repo — finish or abort it first (“${undo}”)`,
    );
  }
  if (unfinished !== null) {
    throw notReady(
      `a ${unfinished} is in progress in this repo — finish the ${unfinished} or abort it first (“${undo}”)`,
    );
  }
  const branch = required(await currentBranch(repository));
  if (branch === "HEAD") {
    throw notReady(`the repo is on a detached HEAD — check out a branch first`);
  }
  if (branch === laneBranch) {
    throw notReady(
      `the repo is ON the lane branch (${laneBranch}) — check out the base branch first`,
    );
  }
  if (await hasTrackedChanges(repository)) {
    if (await isLaneHalfMerged(repository)) throw cutShort("git reset --merge");
    // A stash would put the lane's files into the operator's folder.
    const before = await commitBeforeMove(repository, branch, laneHead);
    if (before !== null) throw notReady(movedBranchText(branch, before));
    throw notReady(
      `the repo has uncommitted changes to tracked files — commit or stash them first so a conflicted merge cannot mix with your work`,
    );
  }
  return branch;
}
