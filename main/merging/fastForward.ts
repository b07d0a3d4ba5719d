import { statfs } from "node:fs/promises";
import { RefusalError } from "../../common/lib/refusals.js";
import { withClosedFolder } from "../platform/closedFolder.js";
import { pause } from "../platform/heldFiles.js";
import { type GitFailure, required } from "../repository/git/answers.js";
import { checkedOut } from "../repository/git/checkedOut.js";
import { containsCommit } from "../repository/git/containsCommit.js";
import type { GitOptions } from "../repository/git/runner.js";
import { requireReadable } from "../repository/git/trueObjects.js";
import { askWhenFree, failedMerge, putBack } from "./mergedFiles.js";
import { type LaneMerge, type MergePlan, refuseReplaced, wouldOverwriteText } from "./mergePlan.js";

export function movedText(branch: string, what = "has moved in the meantime"): string {
  return `Nothing was merged: ${branch} ${what}. Look at what the merge would change now, then merge again.`;
}

/** Refuses if the operator's branch isn't as it was when the merge was planned. */
export async function requireUnmoved({ repository, into, onto }: LaneMerge): Promise<void> {
  const { branch, commit } = required(await checkedOut(repository));
  if (branch === into && commit === onto) return;
  throw new Error(movedText(into, branch === into ? undefined : "isn't checked out any more"));
}

const FAST_FORWARD = [
  ...["merge", "--ff-only", "--no-stat"],
  // Files that git ignores may hold passwords or local data.
  "--no-overwrite-ignore",
  // Without it, a setting can name a strategy that makes a merge of its own.
  "--strategy=ort",
];

const LOOK_EVERY_MS = 100;

/**
 * Moves the operator's branch and folder to the commit of the merge. Once git has begun, it is never
 * stopped, also if this process ends. As soon as the branch has the commit, the merge is done; a hook
 * that runs afterwards goes on by itself.
 */
export async function fastForward(
  merge: LaneMerge,
  plan: MergePlan,
  commit: string,
  variables: Record<string, string>,
): Promise<void> {
  const { repository, into } = merge;
  const hasArrived = () => containsCommit(repository, `refs/heads/${into}`, commit);
  const settings = {
    // Anybody can write these options.
    [`branch.${into}.mergeOptions`]: "",
    // With a submodule at another commit, git couldn't take the files back.
    "submodule.recurse": "false",
    // It would hide what the operator edits at this moment.
    "merge.autoStash": "false",
    // The agent's commit was looked at.
    "merge.verifySignatures": "false",
  };
  const since = Date.now();
  const ended = withClosedFolder((outputFolder) => {
    const options: GitOptions = { variables, settings, realHistory: true, outputFolder };
    return askWhenFree(repository, [...FAST_FORWARD, commit], options, async () => {
      // An agent can have put files beside the packs since the commit was made.
      const read = new Set([...plan.read, commit]);
      await requireReadable(repository, read).catch(refuseReplaced);
      // Git would merge into whatever branch is checked out by then.
      await requireUnmoved(merge);
    });
  });
  for (;;) {
    const answer = await Promise.race([ended, pause(LOOK_EVERY_MS)]);
    // While git is at work, a look that fails is repeated.
    if (!answer && (await hasArrived().catch(() => false))) return;
    if (!answer) continue;
    if (answer.ok || (await hasArrived())) return;
    throw await refusal(merge, commit, { merged: plan.merged, since, isCutShort: true }, answer);
  }
}

/** Git says this before it writes the first file. */
const IN_THE_WAY =
  /^error: .*(?:would be (?:overwritten|removed) by merge|would lose untracked files in them):\n\t(.+)$/m;

async function refusal(
  merge: LaneMerge,
  commit: string,
  written: Parameters<typeof putBack>[2],
  { said, message, stdout = "" }: GitFailure,
): Promise<Error> {
  const [, name] = IN_THE_WAY.exec(said) ?? [];
  if (name !== undefined) {
    return new RefusalError(
      "REPOSITORY_NOT_READY",
      `Nothing was merged: ${wouldOverwriteText(name)}`,
    );
  }
  // Git says this before it looks at any file. If it was stopped, or if the disk is full, nobody
  // knows what it said.
  const isBegun = said === "" || /^Updating /m.test(stdout);
  if (!isBegun) await requireUnmoved(merge);
  const isFull = (await statfs(merge.repository)).bavail === 0;
  const stay = isBegun ? await putBack(merge, commit, written).catch(() => []) : [];
  return await failedMerge(merge.repository, said || (isFull ? "the disk is full" : message), stay);
}
