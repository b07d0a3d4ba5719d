/*
 * Covers accepted work that the usual merge can't finish: merged by hand already, left without its
 * repository, lying off its branch, or finished without a recorded merge. `AlreadyMerged` compares
 * the accepted work with a fresh diff, says what can be seen and lets the operator confirm that
 * his branch has it. `RepositoryAway` reuses it without a diff. The others show git commands or a
 * closing sentence and record nothing.
 */
import { useState } from "react";
import type { HandMergeRequest } from "../../common/board/mergeRequest.js";
import type { AcceptedTask, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { isLaneBranch } from "../../common/repository/copyPlaces.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { acceptedWork } from "../lanes/acceptedWork.js";
import { nothingToMerge } from "../lanes/mergeObstacle.js";
import { escapedName } from "../lib/fileNames.js";
import { noteHandMerge } from "./acts/mergeLane.js";
import { GitCommands } from "./GitCommands.js";

/**
 * The fields of `HandMergeRequest` aren't used for display; they are collected as `lane` and
 * handed to `noteHandMerge`.
 */
interface AlreadyProps extends HandMergeRequest {
  accepted: AcceptedTask;
  /** Null if the copy is gone. */
  diff: LaneDiff | null;
  onNoted: () => void;
}

/** For work that the operator merged in a way that git can't recognise. */
export function AlreadyMerged({ accepted, diff, onNoted, ...lane }: AlreadyProps) {
  // The first click only asks. Nothing is recorded until the second one, because the answer
  // finishes the task without a merge.
  const [isAsked, setIsAsked] = useState(false);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  // As long as his branch hasn't moved, it can't have got anything.
  if (diff && diff.onto === accepted.onto) return null;
  // With the agent's own branch checked out, the diff says nothing about the operator's branch, so
  // the question isn't asked until he has switched.
  if (diff?.into && isLaneBranch(diff.into)) {
    return (
      <p className="pending">
        You have {diff.into} checked out, which is the agent's. Check out{" "}
        {accepted.into ?? "your own branch"} to merge this.
      </p>
    );
  }
  // `noteHandMerge` gives a text if it failed and null if not, so its result can be stored as it
  // is. An earlier problem stays on screen until the new attempt has ended, and a success clears
  // it.
  const note = async () => {
    setIsSending(true);
    setProblem(await noteHandMerge(lane, onNoted));
    setIsSending(false);
  };
  return (
    <div>
      <p className="muted">
        {whatIsSeen(accepted, diff)}{" "}
        {isAsked ? (
          <>
            Then the task is finished, and nothing is merged.{" "}
            <LinkButton busy={isSending} onClick={() => void note()}>
              Yes, my branch has it
            </LinkButton>{" "}
            · <LinkButton onClick={() => setIsAsked(false)}>cancel</LinkButton>
          </>
        ) : (
          <LinkButton onClick={() => setIsAsked(true)}>It's in my branch</LinkButton>
        )}
      </p>
      {problem !== null && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
    </div>
  );
}

/**
 * The order of the cases matters: each one relies on those before it having been ruled out.
 * Without a diff or a checked-out branch there is nothing to compare, so only the bare question is
 * left.
 */
function whatIsSeen({ into }: AcceptedTask, diff: LaneDiff | null): string {
  if (!diff?.into) return "Did you merge it by hand?";
  // No files means that the checked-out branch has everything. If the work was accepted for "main"
  // and "release" is checked out, the text names both, since "main" may still lack it. If they are
  // the same, or no branch was noted, the short sentence is enough.
  if (diff.files.length === 0) {
    return into && into !== diff.into
      ? `${diff.into} has all of this work, but it was checked for ${into}. Check that out to merge it there too, or say that this is all:`
      : `${diff.into} has all of this work.`;
  }
  // Conflicts come before the names of changed files, as they hint that the same lines were merged
  // by hand in another form.
  if (diff.conflicts.length > 0) {
    const same = namesInWords(diff.conflicts.map(escapedName));
    return `${diff.into} has changed the same lines of ${same} since. Did you merge it by hand?`;
  }
  if (diff.bringsNothing) return "Did you merge it by hand?";
  // "??" is git's mark for untracked files, which are no part of a merge. With a changed `a.ts`
  // and an untracked `b.log`, only `a.ts` is named.
  const changed = diff.files.flatMap(({ path, status }) => (status === "??" ? [] : path));
  return `A merge would now change ${namesInWords(changed.map(escapedName))}. Did you merge it by hand, or on a server?`;
}

interface AwayProps extends Omit<AlreadyProps, "diff"> {
  /** Where its repository should lie. */
  repoPath: string | null;
  /** The lane's branch. */
  branch: string;
}

/** Stands in place of the merge while the repository is away. */
export function RepositoryAway({ repoPath, branch, ...work }: AwayProps) {
  // With the diff null, `AlreadyMerged` skips its checks of the branch and simply asks whether the
  // work was merged by hand.
  return (
    <div className="stack" data-testid="lane-merge">
      <p className="pending">
        There is no repository at {repoPath} now. If you have moved it for good, merge {branch}{" "}
        there by hand.
      </p>
      <AlreadyMerged {...work} diff={null} />
    </div>
  );
}

interface PlaceProps {
  accepted: AcceptedTask;
  /** Git commands that put the work on its branch. */
  way: { folder: string; commands: string[] } | undefined;
  /** The lane's branch. */
  branch: string;
  repoPath: string | null;
}

/** Accepted work that isn't on the branch that a merge takes. */
export function WayToBranch({ accepted: { commit }, way, branch, repoPath }: PlaceProps) {
  // Commands that bring the work back to its branch come first, because the normal merge can
  // follow them. Only without them is the commit itself offered for merging.
  if (way) {
    return (
      <div className="stack">
        <p className="pending">
          The work that you accepted isn't on {branch}, which a merge takes. Put it there, then
          merge it:
        </p>
        <GitCommands {...way} label="Commands that put the work on its branch" />
      </div>
    );
  }
  // Without the accepted commit or the path of the repository no command can be put together, so
  // nothing is shown.
  if (commit === undefined || repoPath === null) return null;
  // The commit is named instead of the branch, which would bring in whatever lies there now.
  // `--no-ff` makes git record a merge commit even where it could just move the branch forward.
  return (
    <div className="stack">
      <p className="pending">
        Something else lies on {branch} now. This merges the work that you accepted:
      </p>
      <GitCommands
        folder={repoPath}
        commands={[`merge --no-ff ${commit}`]}
        label="Command that merges the work"
      />
    </div>
  );
}

/** For finished work of which the record shows no merge. */
export function FinishedWork({ ops, taskId }: { ops: OpsSnapshot; taskId: string }) {
  const accepted = acceptedWork(ops, taskId);
  // A snapshot without `unknownRepositories` gives undefined here, which `finishedText` takes as
  // false.
  const isUnknown = ops.unknownRepositories?.some(({ taskIds }) => taskIds.includes(taskId));
  return accepted && <p className="muted">{finishedText(accepted, isUnknown)}</p>;
}

/**
 * `isUnknown` changes the text only for the fate "nothingLeft": there, finding nothing in a
 * repository that isn't looked at proves nothing. A search still under way has its own text, and
 * the other fates depend on whether the work leaves a report.
 */
function finishedText({ fate, leavesReport }: AcceptedTask, isUnknown = false): string {
  if (fate.kind === "lookedFor") return "Looking for this work in your branch…";
  if (fate.kind !== "nothingLeft") return nothingToMerge(leavesReport);
  return isUnknown
    ? "Ostrand doesn't look at this task's repository, so it can't tell whether this was merged."
    : "Git has nothing left of this work that could be merged.";
}
