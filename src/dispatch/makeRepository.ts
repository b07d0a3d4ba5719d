/*
 * Asks over the bridge for a folder to be made a repository, and turns the outcome into the
 * message and remedies of a refused start. Success leaves no remedies, and the operator still has
 * to start the task himself. A failure keeps the folders he could choose, and adds another try
 * unless the problem can't be solved by repeating.
 */
import type { TavrinBridge } from "../../common/bridge.js";
import {
  madeRepositoryNotice,
  makeRepositoryProblem,
} from "../../common/repository/makeRepositoryNotices.js";
import { sentenceText } from "../lib/errorTexts.js";
import { sendAct } from "../lib/sendAct.js";
import type { MakeOffer, StartRefusal } from "./startRefusal.js";

/**
 * Turns a folder into a git repository, so that agents can work in copies of it. Returns what the
 * refused start now says.
 */
export async function makeRepository(
  bridge: Pick<TavrinBridge, "makeRepository">,
  { repo, hint, choose }: MakeOffer,
): Promise<StartRefusal> {
  const refuse = (message: string, canRepeat: boolean): StartRefusal => ({
    message,
    remedies: [
      ...(canRepeat ? [{ kind: "makeRepository", repo, hint, choose, again: true } as const] : []),
      ...choose,
    ],
  });
  const outcome = await sendAct(() => bridge.makeRepository({ path: repo }));
  // A failed call doesn't tell whether the folder was changed, so the text claims neither. If it
  // was, a repeat can answer "already", which counts as success.
  if (outcome.kind !== "done") return refuse(unknownText(repo, outcome.message), true);
  const { answer } = outcome;
  if (answer.state === "made" || answer.state === "already") {
    const detail =
      madeRepositoryNotice(answer)?.detail ?? `${repo} is already a repository with a commit.`;
    const message = `${detail} Start the task when you’re ready.`;
    return { message, remedies: [], isSolved: true };
  }
  // An answer that is neither a success nor a known problem is treated like a failed call.
  const problem = makeRepositoryProblem(answer);
  return problem
    ? refuse(problem.summary, problem.retryable === true)
    : refuse(unknownText(repo), true);
}

function unknownText(path: string, reason = ""): string {
  const why = reason.trim() && ` The reason: ${sentenceText(reason)}`;
  return `Ostrand couldn’t tell whether ${path} was made a repository.${why} Nothing was dispatched. Try again, or choose another folder.`;
}
