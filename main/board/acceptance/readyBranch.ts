import { RefusalError } from "../../../common/lib/refusals.js";
import { movedBranchText } from "../../../common/verify/laneDiff.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import {
  commitOfEdits,
  editedFiles,
  filesWithConflicts,
  WITHOUT_LINE_ENDS,
} from "../../copies/copyContent.js";
import { commitBeforeMove } from "../../merging/movedBranch.js";
import { required } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { unfinishedOperation } from "../../repository/git/unfinished.js";

/** The lane's branch, and its last commit. */
interface Lane {
  laneBranch: string;
  laneHead: string;
}

function notReady(message: string, files?: readonly string[], commit?: string): Error {
  return new RefusalError("REPOSITORY_NOT_READY", message, commit, { files });
}

/**
 * The branch that receives the merge. Refuses a repository in which the merge would get mixed up
 * with other work, or that isn't on the branch that the operator was told (`named`), if he was.
 */
export async function readyBranch(
  repository: string,
  { laneBranch, laneHead }: Lane,
  named: string,
): Promise<string> {
  await refuseUnfinished(repository);
  const branch = required(await currentBranch(repository));
  if (branch === "HEAD") {
    throw notReady(`the repo is on a detached HEAD — check out a branch first`);
  }
  if (branch === laneBranch) {
    throw notReady(
      `the repo is ON the lane branch (${laneBranch}) — check out the base branch first`,
    );
  }
  if (named !== "" && named !== branch) {
    throw notReady(
      `Nothing was merged: the repo is on ${branch} now, and not on ${named}. Merge again if you mean ${branch}.`,
    );
  }
  const edited = await editedFiles(repository);
  if (edited.length > 0) {
    const withoutLineEnds = await editedFiles(repository, WITHOUT_LINE_ENDS);
    const before = await commitBeforeMove(repository, branch, laneHead);
    // The lane's files are missing in his folder then, and a commit would undo them.
    const commit = before === null ? await commitOfEdits(repository, withoutLineEnds) : undefined;
    const conflicts = await filesWithConflicts(repository);
    if (conflicts.length > 0) {
      throw notReady(
        `the repo has unresolved conflicts in ${namesInWords(conflicts)} — take out the lines with “<<<<<<<”, “=======” and “>>>>>>>”, then commit`,
        edited,
        commit,
      );
    }
    if (before !== null) throw notReady(movedBranchText(branch, before));
    // In WSL, all files of a project that Git for Windows cloned count as edited.
    if (withoutLineEnds.length < edited.length) {
      throw notReady(
        "git finds the line ends of Windows in the repo and takes them for changes of yours — run “git config core.autocrlf input” there first",
      );
    }
    throw notReady(
      `the repo has uncommitted changes to tracked files — commit or stash them first so a conflicted merge cannot mix with your work`,
      edited,
      commit,
    );
  }
  return branch;
}

/** Git merges nothing while the operator is in the middle of something else. */
export async function refuseUnfinished(repository: string): Promise<void> {
  const unfinished = await unfinishedOperation(repository);
  if (unfinished === null) return;
  const undo = `git ${unfinished} --abort`;
  throw notReady(
    unfinished === "merge"
      ? `a merge is already in progress in this repo — finish or abort it first (“${undo}”)`
      : `a ${unfinished} is in progress in this repo — finish the ${unfinished} or abort it first (“${undo}”)`,
  );
}
