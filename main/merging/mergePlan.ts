import { existsSync } from "node:fs";
import path from "node:path";
import type { ForeignCommits } from "../../common/verify/laneDiff.js";
import { type CommitView, gitAt, withPackedCommit } from "../copies/copyView.js";
import type { CheckoutSettings } from "../copies/dispatchPin.js";
import {
  ABSENT,
  type ChangedEntry,
  SUBMODULE_MODE,
  trackedEntries,
  utf8Name,
} from "../repository/git/lists.js";
import { askGit, runGit } from "../repository/git/runner.js";
import { reasonAgainstSignature } from "../repository/git/signatures.js";
import { idsWithin, ReplacedObjectsError, requireReadable } from "../repository/git/trueObjects.js";
import { foreignCommits } from "./laneHistory.js";
import { entriesBetween, type MergePreview, previewMerge } from "./mergePreview.js";

/** A merge into the branch that the operator has checked out. */
export interface LaneMerge {
  /** The top folder of the operator's repository. */
  repository: string;
  /** The operator's branch, and its last commit as it was shown. */
  into: string;
  onto: string;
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
  /** The ids of all that git itself reads for the merge. */
  read: ReadonlySet<string>;
}

/** What a merge would change, and whether git can do it. Changes no file. */
export async function planMerge(
  { repository, commit }: Pick<LaneMerge, "repository" | "commit">,
  checkout: CheckoutSettings | null,
): Promise<MergePlan> {
  // Git merges by what the branch contains, whoever committed it, so the lane's start is left out.
  const origin = { commit: null, checkout };
  const own = { folder: repository, commit, origin, isOperators: true } as const;
  const plan = withPackedCommit(own, async (view): Promise<MergePlan> => {
    const preview = await previewMerge(view, { mergesIn: repository });
    const { into, onto, shared } = preview;
    if (onto === null) {
      const obstacle = `${into} has no commit yet — check out the branch that is to get the work`;
      const nothing = { unpulled: null, submodules: [], merged: [], read: new Set<string>() };
      return { ...preview, ...nothing, isMerged: false, obstacle };
    }
    const { before, after } = preview;
    const [merged, folders, attributes] = await Promise.all([
      entriesBetween(view, before, after),
      idsWithin(gitAt(view, view.top), "--filter=blob:none", onto, commit, after),
      // They say how git writes the files.
      trackedEntries((ask) => runGit(repository, [...ask, "--", ":(glob)**/.gitattributes"])),
    ]);
    const read = new Set([...folders, ...[...merged, ...attributes].map(({ id }) => id)]);
    await requireReadable(repository, read);
    const { upstream: unpulled } = await foreignCommits(repository, into ?? "HEAD", commit);
    const obstacle =
      shared === null
        ? `the lane and ${into} have no commit in common, and git merges no such branches`
        : ((await obstacleTo(preview, repository, view)) ??
          submoduleInTheWay(merged, repository) ??
          (await reasonAgainstSignature(repository, commit)));
    const submodules = merged.flatMap(({ mode, name }) =>
      mode === SUBMODULE_MODE ? utf8Name(name) : [],
    );
    const isMerged = shared === commit;
    return { ...preview, isMerged, obstacle, unpulled, submodules, merged, read };
  });
  return await plan.catch(refuseReplaced);
}

/** Says what replaced objects mean for a merge that hasn't begun. */
export function refuseReplaced(error: unknown): never {
  if (!(error instanceof ReplacedObjectsError)) throw error;
  throw new Error(`Nothing was merged: ${error.message}`, { cause: error });
}

export function wouldOverwriteText(name: string): string {
  return `${name} isn't committed, and the merge would overwrite it — move it away or commit it first`;
}

/**
 * Where a file takes the place of a submodule, or of a folder around one, git deletes the submodule's
 * folder with all that isn't committed there.
 */
function submoduleInTheWay(merged: readonly ChangedEntry[], repository: string): string | null {
  const files = merged.filter(({ mode }) => mode !== ABSENT && mode !== SUBMODULE_MODE);
  const lost = merged.find(
    ({ name, wasSubmodule }) =>
      wasSubmodule &&
      existsSync(path.join(repository, utf8Name(name), ".git")) &&
      files.some((file) => `${name}/`.startsWith(`${file.name}/`)),
  );
  return lost
    ? `the merge would delete the folder ${utf8Name(lost.name)} with all that lies in it — move it away and make an empty one in its place first`
    : null;
}

/**
 * What already stands in the way of the files, so that no hook runs for nothing. Git looks again when
 * it writes them, and then sees ignored files too.
 */
async function obstacleTo(
  { onto, after, conflicts }: MergePreview,
  repository: string,
  view: CommitView,
): Promise<string | null> {
  if (onto === null || conflicts.length > 0) return null;
  const variables = { GIT_ALTERNATE_OBJECT_DIRECTORIES: path.join(view.own, "objects") };
  const trial = ["read-tree", "--dry-run", "-m", "-u", onto, after];
  let answer = await askGit(repository, trial, { variables });
  if (!answer.ok) {
    // A file whose time changed counts as edited until git has read it again.
    await askGit(repository, ["update-index", "-q", "--refresh"]);
    answer = await askGit(repository, trial, { variables });
  }
  if (answer.ok) return null;
  if (answer.busy) {
    // Git leaves it behind when it is killed, as it always is on Windows.
    const left = answer.lockFile && `. If none is running, delete ${answer.lockFile}`;
    return `another git program is at work in the repo — try again when it is done${left ?? ""}`;
  }
  const [, untracked] = /^Untracked working tree file '(.+)' would/s.exec(answer.detail) ?? [];
  if (untracked) return wouldOverwriteText(untracked);
  const [, edited] = /^Entry '(.+)' not uptodate/s.exec(answer.detail) ?? [];
  return edited
    ? `${edited} has changes that git was told to overlook, and the merge would overwrite them — let git see them again (git update-index --no-assume-unchanged or --no-skip-worktree), then commit or stash them`
    : answer.detail;
}
