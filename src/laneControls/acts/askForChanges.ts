import { type LanePlace, laneAct } from "./laneActs.js";

/** Opens the form for requested changes. */
export function askForChanges(place: LanePlace): void {
  laneAct("changes", place).set({ kind: "draft" });
}

interface ReturnedWork {
  /** The operator's branch changed the same lines. */
  isConflict: boolean;
  isUncommitted: boolean;
  /** The lane's branch, if the agent committed its work on another one. */
  missedBranch: string | undefined;
  /** The result of failed checks, as the record has it. */
  failedChecks: string | undefined;
}

/** What the agent most likely has to change, in words that the operator can send or edit. */
export function proposedChanges(work: ReturnedWork): string | undefined {
  if (work.isConflict) {
    return "My branch changed the same lines meanwhile. Merge it into yours, so that what both sides meant holds.";
  }
  if (work.isUncommitted) {
    return "Some of your changes aren't committed. Commit everything that belongs to this task, and return it again.";
  }
  if (work.missedBranch) {
    return `Your work isn't on the branch ${work.missedBranch}. Move it there, and return it again.`;
  }
  const failed = work.failedChecks
    ?.split(", ")
    .flatMap((check) => /^(.+):fail\b/.exec(check)?.[1] ?? []);
  return failed?.length
    ? `These checks failed: ${failed.join(", ")}. Mend what they found, and return your work again.`
    : undefined;
}
