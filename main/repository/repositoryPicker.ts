import type {
  MakeRepositoryResult,
  RepositoryInspection,
} from "../../common/repository/repository.js";
import {
  MAKE_REPOSITORY_ACTION,
  madeRepositoryNotice,
  makeRepositoryProblem,
  type RepositoryNotice,
  type RepositoryProblem,
  repositoryProblem,
} from "../../common/repository/repositoryProblemCopy.js";

/**
 * Picks a repository and checks it on the spot: a folder that can't host agent work is explained, and
 * made fit from the same dialog where that is possible.
 */

export type ProblemChoice = "make-repository" | "retry" | "choose-another" | "cancel";

interface PickerSteps {
  /** The folder, or null when the operator chose none. */
  showOpen(): Promise<string | null>;
  inspect(folder: string): Promise<RepositoryInspection>;
  showProblem(problem: RepositoryProblem): Promise<ProblemChoice>;
  makeRepository(folder: string): Promise<MakeRepositoryResult>;
  showMade(notice: RepositoryNotice): Promise<void>;
}

/** The buttons of a problem, the fix first and the answer of a dismissed dialog last. */
export function repositoryProblemButtons(
  problem: RepositoryProblem,
): { label: string; choice: ProblemChoice }[] {
  const { canMakeRepository, retryable } = problem;
  return [
    ...(canMakeRepository
      ? [{ label: MAKE_REPOSITORY_ACTION, choice: "make-repository" as const }]
      : retryable
        ? [{ label: "Try again", choice: "retry" as const }]
        : []),
    { label: "Choose another folder", choice: "choose-another" },
    { label: "Cancel", choice: "cancel" },
  ];
}

/** Dialogs that answer without an operator must not go on for ever. */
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
    choice = await steps.showProblem(problem);
    const retries = choice === "retry" && problem.retryable === true;
    const makes = choice === "make-repository" && problem.canMakeRepository === true;
    if (!makes && !retries) return choice;
    // Trying again after a make that stopped makes again, and doesn't merely look again.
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
