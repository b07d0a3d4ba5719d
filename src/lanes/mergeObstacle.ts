import type { OpsSnapshot, RecentVerify } from "../../common/board/opsSnapshot.js";
import { type LaneStanding, lacksCommit, type ReturnAct } from "../../common/board/standing.js";
import { type LaneDiff, pushOf } from "../../common/verify/laneDiff.js";
import { isOnlyReport } from "../../common/verify/returnReport.js";
import { escapedName } from "../lib/fileNames.js";
import type { KeyedRead } from "../lib/useKeyedBridgeRead.js";
import { latestLaneReturn } from "./laneRecords.js";
import {
  latestVerifyOfReturn,
  resolveLaneVerifyState,
  STEP_BY_CHECKS,
  type VerifyState,
} from "./verifyState.js";

/** Why a merge can't bring an agent's work as it lies in its copy. */
export type MergeObstacle =
  /** Some of it isn't committed, and its agent can do that. */
  | "uncommitted"
  /** The same, but git refused the agent's commit, so that only the operator can make it. */
  | "commitRefused"
  /** A submodule is at a commit that only the copy has. */
  | "unpushed"
  /** Its report isn't committed. All else is, and was checked. */
  | "onlyReport"
  /** It isn't on the branch that a merge takes. */
  | "otherBranch"
  /** Its checks didn't pass, and the operator's branch has others since. */
  | "otherChecks"
  /** Its checks don't speak against it, but the operator's branch changed the same lines. */
  | "conflict"
  /** Its agent only reported something, or the operator has merged it by hand. */
  | "nothing";

/**
 * What git finds in the copy (`value`) tells what is committed. While git looks again (`reading`), the
 * newest checks win over its last look, and before its first answer they alone tell.
 */
export function mergeObstacle(
  ops: OpsSnapshot | null,
  taskId: string,
  lane: LaneStanding,
  { value: diff, reading }: Pick<KeyedRead<LaneDiff>, "value" | "reading">,
): MergeObstacle | undefined {
  const { agent, isCommitRefused } = lane;
  if (lacksCommit(lane)) return toCommit(isCommitRefused);
  const { kind } = resolveLaneVerifyState(ops, taskId, agent);
  const step = STEP_BY_CHECKS[kind];
  const verify = latestVerifyOfReturn(ops, taskId, agent);
  const checked = step === "accept" ? checkedObstacle(verify, isCommitRefused) : undefined;
  if (!diff) return checked;
  const isReport = isReportLeft(ops, taskId, agent, diff);
  const { isUncommitted, isUnpushed } = leftIn(diff, reading ? verify : undefined);
  if (isUncommitted && !isReport) {
    if (isUnpushed) return "unpushed";
    // Once an agent has committed some work, the rest may come from the checks, which agents run too.
    // Then only the operator's own run of them tells, unless he has accepted the work.
    const isToCheck = step === "checks" && lane.stage !== "accepted";
    const isItsWork = isCommitRefused || diff.bringsNothing || !isToCheck;
    if (isItsWork) return toCommit(isCommitRefused);
  }
  if (diff.toMoveHere !== undefined || checked === "otherBranch") return "otherBranch";
  const isConflict = lane.stage === "returned" && step === "accept" && isInConflict(diff);
  if (isReport && !isConflict) {
    const isElseChecked = diff.files.length === 1 || kind === "passed" || kind === "no_exam";
    return isElseChecked ? "onlyReport" : undefined;
  }
  if (diff.files.length === 0) return "nothing";
  const isOutdated = lane.stage === "returned" && WITHOUT_PASS.includes(kind);
  if (diff.hasOtherChecks && isOutdated) return "otherChecks";
  return isConflict ? "conflict" : undefined;
}

/** On another branch than the task's own, its agent shouldn't merge that one. */
export function isInConflict({ conflicts, into, madeOn = into ?? "" }: LaneDiff): boolean {
  return conflicts.length > 0 && madeOn === into;
}

const WITHOUT_PASS: readonly VerifyState["kind"][] = ["failed", "infra_blocked", "no_exam"];

/** By the newer checks if there are any: they may have built what an agent had left. */
function leftIn(diff: LaneDiff, newer: RecentVerify | undefined) {
  return newer?.workspaceClean === undefined
    ? { isUncommitted: diff.uncommitted, isUnpushed: diff.unpushed.length > 0 }
    : { isUncommitted: !newer.workspaceClean, isUnpushed: newer.isUnpushed };
}

/** The same by the newest checks alone, where they don't speak against the work. */
export function checkedObstacle(
  verify: RecentVerify | undefined,
  isCommitRefused: boolean,
): MergeObstacle | undefined {
  if (verify?.workspaceClean === false) {
    return verify.isUnpushed ? "unpushed" : toCommit(isCommitRefused);
  }
  return verify?.isOffBranch && "otherBranch";
}

function toCommit(isCommitRefused: boolean): MergeObstacle {
  return isCommitRefused ? "commitRefused" : "uncommitted";
}

/**
 * Whether the report that the agent's newest return names is all that isn't committed. An edit of a
 * file that was there before is no report.
 */
function isReportLeft(
  ops: OpsSnapshot | null,
  taskId: string,
  agentId: string,
  diff: LaneDiff,
): boolean {
  const [only, another] = diff.uncommittedFiles;
  const left = diff.files.find(({ path }) => path === only);
  if (!ops || another !== undefined || left?.status !== "??") return false;
  return isOnlyReport(latestLaneReturn(ops, taskId, agentId), diff.workspace, [left.path]);
}

interface LaneCopy {
  taskId: string;
  folder: string;
  branch: string;
  /** What git finds in it. */
  diff: LaneDiff;
}

/** Git commands with which the operator removes the obstacle himself. */
interface Remedy {
  text: string;
  folder: string;
  /** The lane's branch, if they commit to it. */
  branch?: string;
  /** Without the word `git`. */
  commands: string[];
  label: string;
}

interface ObstacleTexts {
  /** Follows what is said of the work, as in "An agent says this is done". */
  said?: string;
  /** The operator's next step, if his usual one with such a return doesn't help. */
  next?: ReturnAct;
  /** What he does before that step. */
  first?: string;
  remedy?: (copy: LaneCopy) => Remedy | null;
  /** What he most likely asks the agent for. */
  request?: (branch: string) => string;
  /** Why he can accept the work all the same, in his words. */
  acceptReason?: string;
}

export const uncommittedNote =
  "Some changes in this copy aren't committed. A merge leaves them out.";

const UNCOMMITTED = " — but some of its changes aren’t committed, so they can’t be merged";

/** All that the console says about them. */
export const mergeObstacles: Readonly<Record<MergeObstacle, ObstacleTexts>> = {
  uncommitted: {
    said: UNCOMMITTED,
    next: "requestChanges",
    remedy: (copy) =>
      commitOf(
        copy,
        `${uncommittedNote} Request changes to have them committed, or commit them yourself and then run the checks:`,
      ),
    request: () =>
      "Some of your changes aren't committed. Commit everything that belongs to this task, and return it again.",
  },
  commitRefused: {
    said: UNCOMMITTED,
    next: "checks",
    first: "Commit its changes yourself",
    remedy: (copy) =>
      commitOf(
        copy,
        `${uncommittedNote} The agent's commit was refused. Commit it yourself and then run the checks, or request changes if a hook of the repository found fault with the work. If git doesn't know you, set your name and email first (“git config --global user.name” and “user.email”):`,
      ),
  },
  unpushed: {
    said: " — but a submodule is at a commit that isn’t pushed, so nobody could get it after a merge",
    next: "checks",
    first: "Push the submodule’s commit",
    remedy: ({ folder, branch, diff }) => {
      const [submodule] = diff.unpushed;
      return submodule === undefined
        ? null
        : {
            text: `All is committed, but ${submodule} is at a commit that only this copy has. Push it, and then run the checks:`,
            folder: `${folder}/${submodule}`,
            commands: [pushOf(branch)],
            label: "Command that pushes the commit",
          };
    },
  },
  onlyReport: {
    said: " — only its report isn’t committed",
    next: "accept",
    remedy: (copy) =>
      commitOf(
        copy,
        `Only its report, ${escapedName(copy.diff.uncommittedFiles[0] ?? "")}, isn't committed, and it stays out of your branch. If you want it there, commit it and then run the checks:`,
      ),
    acceptReason: "Only its report isn't committed, and it stays out of my branch.",
  },
  otherBranch: {
    said: " — but it lies on another branch than a merge takes",
    next: "requestChanges",
    remedy: ({ folder, diff }) =>
      diff.toMoveHere
        ? {
            text: `This work is on ${diff.branch === "HEAD" ? "no branch" : diff.branch}, and a merge takes ${diff.toMoveHere}. Move it there, and then run the checks:`,
            folder,
            commands: [`checkout -B ${diff.toMoveHere}`],
            label: "Command that moves the work to its branch",
          }
        : null,
    request: (branch) =>
      `Your work isn't on the branch ${branch}. Move it there, and return it again.`,
  },
  otherChecks: {
    said: " — but your branch has other checks now. “Request changes” brings them",
    next: "requestChanges",
    request: () =>
      "My branch has other checks now. Merge it into yours, mend what they find, and return your work again.",
  },
  conflict: {
    said: " — but your branch changed the same lines, so it can’t be merged",
    next: "requestChanges",
    request: () =>
      "My branch changed the same lines meanwhile. Merge it into yours, so that what both sides meant holds.",
  },
  nothing: { acceptReason: "There is nothing to merge." },
};

/** Commits all that an agent left in its copy. */
function commitOf({ taskId, folder, branch, diff }: LaneCopy, text: string): Remedy {
  // Agents choose these names, and the operator gives them to a shell.
  const others = diff.toLeaveOut.filter((name) => /^[\w./ +@-]+$/.test(name));
  const add = ["add --all", ...others.map((name) => `":(exclude)${name}"`)].join(" ");
  return {
    ...{ text, folder, branch, label: "Commands that commit the changes" },
    commands: [add, `commit -m "chore: add work of ${taskId}"`],
  };
}

/**
 * Said of finished work of which a merge would bring nothing. Its agent may have changed nothing, and
 * the operator may have merged it, and taken that back since.
 */
export function nothingToMerge(isReportLeft = false): string {
  return isReportLeft
    ? "Nothing to merge — only its report isn't committed, and it stays out of your branch."
    : "Nothing to merge — this work has no change that your branch hasn't already received.";
}
