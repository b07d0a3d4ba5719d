import path from "node:path";
import type { ForeignCommits } from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { hasTrackedChanges } from "../copies/copyContent.js";
import { type CommitView, withCommitView } from "../copies/copyView.js";
import type { CheckoutSettings } from "../copies/dispatchPin.js";
import { withClosedFolder } from "../platform/closedFolder.js";
import { pause } from "../platform/heldFiles.js";
import { type GitAnswer, type GitFailure, orNull, required } from "../repository/git/answers.js";
import { currentBranch } from "../repository/git/currentBranch.js";
import { headCommit } from "../repository/git/headCommit.js";
import { type ChangedEntry, SUBMODULE_MODE, shownName } from "../repository/git/lists.js";
import { objectIds } from "../repository/git/objectIds.js";
import { askGit, type GitOptions, runGit, tryGit } from "../repository/git/runner.js";
import { ReplacedObjectsError } from "../repository/git/trueObjects.js";
import {
  mergedHeads,
  newestMergedTree,
  unfinishedOperation,
} from "../repository/git/unfinished.js";
import { foreignCommits } from "./laneHistory.js";
import { putBack, uncommittedInTheWay } from "./mergedFiles.js";
import { entriesBetween, type MergePreview, previewMerge } from "./mergePreview.js";

/** A merge into the branch that the operator has checked out. */
export interface LaneMerge {
  /** The top folder of the operator's repository. */
  repository: string;
  /** The operator's branch. */
  into: string;
  /** The lane's commit. */
  commit: string;
}

export interface MergePlan extends MergePreview {
  /** The branch already contains the lane's commit. */
  isMerged: boolean;
  /** What prevents the merge, as a sentence without its full stop, or null. */
  obstacle: string | null;
  /** Set when the lane contains commits that the operator hasn't pulled yet. */
  unpulled: ForeignCommits["upstream"];
  /** Submodules that get another commit. */
  submodules: string[];
  /** All files that change, as the merge leaves them. */
  merged: readonly ChangedEntry[];
}

/** What a merge would change, and whether git can do it. Changes no file. */
export async function planMerge(
  { repository, commit }: Omit<LaneMerge, "into">,
  checkout: CheckoutSettings | null,
): Promise<MergePlan> {
  // Git merges by what the branch contains, whoever committed it, so the lane's start is left out.
  const origin = { commit: null, checkout };
  const own = { folder: repository, commit, origin, isOperators: true } as const;
  return await withCommitView(own, async (view) => {
    const preview = await previewMerge(view, { mergesIn: repository }).catch((error) => {
      if (!(error instanceof ReplacedObjectsError)) throw error;
      throw new Error(`Nothing was merged: ${error.message}`, { cause: error });
    });
    const { into, onto, shared } = preview;
    if (onto === null) {
      const obstacle = `${into} has no commit yet — check out the branch that is to get the work`;
      return { ...preview, isMerged: false, obstacle, unpulled: null, submodules: [], merged: [] };
    }
    const { before, after } = preview;
    const [merged, { upstream: unpulled }] = await Promise.all([
      entriesBetween(view, before, after),
      foreignCommits(repository, into ?? "HEAD", commit),
    ]);
    const obstacle =
      shared === null
        ? `the lane and ${into} have no commit in common, and git merges no such branches`
        : await obstacleTo(preview, merged, repository, view);
    const submodules = merged.flatMap(({ mode, name }) =>
      mode === SUBMODULE_MODE ? shownName(name) : [],
    );
    const isMerged = shared === commit;
    return { ...preview, isMerged, obstacle, unpulled, submodules, merged };
  });
}

/**
 * When a merge fails on a file that it would overwrite, git restores all files and discards edits
 * that it was told to overlook. So obstacles are looked for in advance.
 */
async function obstacleTo(
  { onto, after, conflicts }: MergePreview,
  merged: readonly ChangedEntry[],
  repository: string,
  view: CommitView,
): Promise<string | null> {
  if (onto === null || conflicts.length > 0) return null;
  const notCommitted = (name: string) =>
    `${name} isn't committed, and the merge would overwrite it — move it away or commit it first`;
  const variables = { GIT_ALTERNATE_OBJECT_DIRECTORIES: path.join(view.own, "objects") };
  const trial = ["read-tree", "--dry-run", "-m", "-u", onto, after];
  let answer = await askGit(repository, trial, { variables });
  if (!answer.ok) {
    // A file whose time changed counts as edited until git has read it again.
    await askGit(repository, ["update-index", "-q", "--refresh"]);
    answer = await askGit(repository, trial, { variables });
  }
  if (answer.ok) {
    const ignored = await uncommittedInTheWay(repository, merged);
    return ignored === undefined ? null : notCommitted(ignored);
  }
  if (answer.busy) {
    // Git leaves it behind when it is killed, as it always is on Windows.
    const left = answer.lockFile && `. If none is running, delete ${answer.lockFile}`;
    return `another git program is at work in the repo — try again when it is done${left ?? ""}`;
  }
  const [, untracked] = /^Untracked working tree file '(.+)' would/s.exec(answer.detail) ?? [];
  if (untracked) return notCommitted(untracked);
  const [, edited] = /^Entry '(.+)' not uptodate/s.exec(answer.detail) ?? [];
  return edited
    ? `${edited} has changes that git was told to overlook, and the merge would overwrite them — let git see them again (git update-index --no-assume-unchanged or --no-skip-worktree), then commit or stash them`
    : answer.detail;
}

interface MergedLane {
  /** The branch that got the merge, and its last commit. */
  into: string;
  commit: string;
  /**
   * The merge commit contains exactly what was planned. The repository's hooks and merge drivers
   * can change that.
   */
  isAsPlanned: boolean;
}

interface MergeOptions {
  message: string;
  variables: Record<string, string>;
  /** Aborted when nobody waits for the repository's hooks any more. */
  left: AbortSignal;
}

/** With a submodule at another commit, git couldn't undo the merge. */
const SUBMODULES_STAY = { "submodule.recurse": "false" };

/** Null when the branch already contained the lane's commit. */
export async function mergeLane(
  merge: LaneMerge,
  plan: MergePlan,
  { message, variables, left }: MergeOptions,
): Promise<MergedLane | null> {
  const { repository, into, commit } = merge;
  const options: GitOptions = {
    variables,
    realHistory: true,
    // Anybody can write these options, which could make the merge leave out the lane's work.
    settings: {
      [`branch.${into}.mergeOptions`]: "",
      ...SUBMODULES_STAY,
      // It would hide what the operator edits at this moment.
      "merge.autoStash": "false",
    },
  };
  const before = required(await headCommit(repository));
  if (before !== plan.onto) {
    throw new Error(
      `Nothing was merged: ${into} has moved in the meantime. Look at what the merge would change now, then merge again.`,
    );
  }
  left.throwIfAborted();
  const begun = Date.now();
  const whole = ["--strategy=ort", "--no-squash", "--commit", "--no-ff"];
  const call = ["merge", ...whole, "--no-edit", "-m", message, commit];
  const landed = () => tipWithMerge(merge, before, `refs/heads/${into}`);
  const answer = await mergeWithGit(repository, { call, begun, left, landed }, options);
  let branch = into;
  let tip = await landed();
  if (!answer.ok) {
    // Hooks run after the commit, so git can report a failure although the merge is done.
    if (tip === null) {
      const note = await takeBack({ repository, commit, plan, failure: answer, begun, left });
      throw new Error(
        `promotion merge failed and was aborted${note}: ${answer.said || answer.message}`,
      );
    }
    // Git was stopped before it could remove its notes about the merge.
    await askGit(repository, ["merge", "--quit"], options);
  } else if (tip === null) {
    // The operator can change to a new branch while a hook runs, and git then merges into that one.
    branch = orNull(await currentBranch(repository)) ?? into;
    tip = await tipWithMerge(merge, before, "HEAD");
  }
  if (tip === null) return null;
  const contents = [`${tip}^{tree}`, `${plan.after}^{tree}`];
  const [content, planned] = required(await objectIds(repository, contents));
  return { into: branch, commit: tip, isAsPlanned: content === planned };
}

interface GitMerge {
  call: readonly string[];
  begun: number;
  left: AbortSignal;
  /** The branch's last commit once it has got the merge. */
  landed(): Promise<string | null>;
}

const LOOK_EVERY_MS = 100;
/** How long git may go on writing files when nobody waits any more. A filter can download them. */
const WRITING_MS = 3000;

/**
 * Once nobody waits any more, git is stopped in a hook that runs before its commit, or in a slow
 * filter. A hook that runs afterwards goes on by itself.
 */
async function mergeWithGit(
  repository: string,
  { call, begun, left, landed }: GitMerge,
  options: GitOptions,
): Promise<GitAnswer> {
  const stop = new AbortController();
  const ended = withClosedFolder((outputFolder) =>
    askGit(repository, call, { ...options, signal: stop.signal, outputFolder }),
  );
  let leftAt: number | undefined;
  for (;;) {
    const answer = await Promise.race([ended, pause(LOOK_EVERY_MS)]);
    if (answer) return answer;
    if (!left.aborted) continue;
    leftAt ??= performance.now();
    if (await landed()) return { ok: true, value: "" };
    // Until then git writes files, which the operator may be changing too.
    const isWritten = (await newestMergedTree(repository, begun)) !== null;
    if (isWritten || performance.now() - leftAt > WRITING_MS) stop.abort();
  }
}

interface FailedMerge extends Pick<LaneMerge, "repository" | "commit"> {
  plan: MergePlan;
  failure: GitFailure;
  /** When git was started, in milliseconds. */
  begun: number;
  left: AbortSignal;
}

/**
 * With these, git hasn't written anything yet: a file is in the way, or another program, such as an
 * editor, held the lock of the index.
 */
const NOT_BEGUN = / would be (?:overwritten|removed) by merge|Unable to write index/;

/**
 * Undoes what a failed merge did, and tells what is left of it. A hook can take minutes, in which the
 * operator works on.
 */
async function takeBack({
  repository,
  commit,
  plan,
  failure,
  begun,
  left,
}: FailedMerge): Promise<string> {
  // The operator can begin a merge of his own at any moment.
  const isHis = async () => (await mergedHeads(repository)).some((head) => head !== commit);
  if (await isHis()) return "";
  let stay: string[] = [];
  try {
    // A hook can print the same.
    const isWritten = (await newestMergedTree(repository, begun)) !== null;
    if (NOT_BEGUN.test(failure.said) && !isWritten) {
      // Nothing has to be taken back.
    } else if (await isConflict(repository, failure)) {
      await runGit(repository, ["merge", "--abort"], { settings: SUBMODULES_STAY });
    } else {
      const filtersMs = left.aborted ? WRITING_MS : undefined;
      stay = await putBack(repository, { ...plan, filtersMs });
    }
    // Otherwise the operator's next commit would be recorded as this merge, without its files.
    if ((await unfinishedOperation(repository)) === "merge" && !(await isHis())) {
      await askGit(repository, ["merge", "--quit"]);
    }
  } catch {
    // The note says how the repository is.
  }
  return (await isHis()) ? "" : await restoredNote(repository, stay);
}

/** The operator can have conflicts of his own by now, for example from a stash. */
async function isConflict(repository: string, { stdout = "" }: GitFailure): Promise<boolean> {
  if (!/^Automatic merge failed/m.test(stdout)) return false;
  return (await runGit(repository, ["ls-files", "--unmerged"])) !== "";
}

async function restoredNote(repository: string, stay: readonly string[]): Promise<string> {
  if ((await mergedHeads(repository)).length > 0) {
    return " — WARNING: git still counts the merge as begun, run `git merge --abort` in the repo once you have saved what you staged there";
  }
  try {
    if (await hasTrackedChanges(repository)) {
      return " — WARNING: working tree still shows tracked changes, inspect the repo";
    }
    return stay.length > 0
      ? ` — WARNING: ${namesInWords(stay)} may still hold the agent's work beside yours`
      : " (working tree restored clean)";
  } catch {
    return " — WARNING: could not re-check the working tree, inspect the repo";
  }
}

/** The last commit of a branch that has got the merge, or null if it hasn't. */
async function tipWithMerge(
  { repository, commit }: LaneMerge,
  before: string,
  branch: string,
): Promise<string | null> {
  const ask = ["rev-list", "--first-parent", "--parents", `${before}..${branch}`];
  const newer = (await tryGit(repository, ask, { realHistory: true })) ?? "";
  const [tip = ""] = newer.split(" ", 1);
  return newer.includes(` ${before} ${commit}\n`) ? tip : null;
}
