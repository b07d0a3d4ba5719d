import {
  madeRepositoryNotice,
  makeRepositoryProblem,
  type RepositoryNotice,
} from "../../common/repository/makeRepositoryNotices.js";
import type {
  MakeRepositoryResult,
  RepositoryInspection,
} from "../../common/repository/repository.js";
import {
  MAKE_REPOSITORY_ACTION,
  type RepositoryProblem,
  repositoryProblem,
} from "../../common/repository/repositoryProblemCopy.js";

/**
 * Lets the operator pick a repository and checks it at once. If the folder can't host agent work, a
 * dialog explains why and, where possible, offers to fix it.
 */

export type ProblemChoice = "own" | "make-repository" | "retry" | "choose-another" | "cancel";

interface PickerSteps {
  /** The chosen folder, or null when the operator cancelled. */
  showOpen(): Promise<string | null>;
  inspect(folder: string): Promise<RepositoryInspection>;
  /** The operator says that the repository is his. */
  own(folder: string): Promise<void>;
  showProblem(problem: RepositoryProblem, folder: string): Promise<ProblemChoice>;
  makeRepository(folder: string): Promise<MakeRepositoryResult>;
  showMade(notice: RepositoryNotice): Promise<void>;
}

/** The buttons for a problem. The fix comes first, and the answer for a closed dialog last. */
export function repositoryProblemButtons(
  problem: RepositoryProblem,
): { label: string; choice: ProblemChoice }[] {
  const { canBeOwned, canMakeRepository, retryable } = problem;
  return [
    ...(canBeOwned ? [{ label: "Yes, it is mine", choice: "own" as const }] : []),
    ...(canMakeRepository
      ? [{ label: MAKE_REPOSITORY_ACTION, choice: "make-repository" as const }]
      : retryable
        ? [{ label: "Try again", choice: "retry" as const }]
        : []),
    { label: "Choose another folder", choice: "choose-another" },
    { label: "Cancel", choice: "cancel" },
  ];
}

/** Stops an endless loop if the dialogs are answered automatically. */
const MOST_DIALOGS = 20;

/** A folder that can host agent work, or null. */
export async function pickRepositoryWithCheck(steps: PickerSteps): Promise<string | null> {
  for (let opened = 0; opened < MOST_DIALOGS; opened += 1) {
    const folder = await steps.showOpen();
    if (folder === null) return null;
    const end = await settleProblems(folder, steps);
    if (end === "usable") return folder;
    if (end !== "choose-another") return null;
  }
  return null;
}

async function settleProblems(
  folder: string,
  steps: PickerSteps,
): Promise<"usable" | ProblemChoice> {
  const check = async () => repositoryProblem(await steps.inspect(folder));
  let problem = await check();
  let fromMake = false;
  let choice: ProblemChoice = "cancel";
  for (let shown = 0; problem !== null && shown < MOST_DIALOGS; shown += 1) {
    choice = await steps.showProblem(problem, folder);
    if (choice === "own" && problem.canBeOwned) {
      await steps.own(folder);
      problem = await check();
      continue;
    }
    const retries = choice === "retry" && problem.retryable === true;
    const makes = choice === "make-repository" && problem.canMakeRepository === true;
    if (!makes && !retries) return choice;
    // After a failed "Make this a repository", trying again repeats that and not just the check.
    if (makes || fromMake) {
      const result = await steps.makeRepository(folder);
      problem = makeRepositoryProblem(result);
      fromMake = problem !== null;
      if (fromMake) continue;
      const notice = madeRepositoryNotice(result);
      if (notice) await steps.showMade(notice);
    }
    problem = await check();
  }
  return problem === null ? "usable" : choice;
}
