import type { CopyAtCommit } from "../../copies/copyView.js";
import { isNothingToMerge } from "../../merging/laneHistory.js";
import { byDeadline } from "../../platform/deadlines.js";
import { createLimiter } from "../../repository/lookupLimiter.js";

interface AcceptedWork extends CopyAtCommit {
  /** The last commit of the operator's branch. */
  onto: string;
}

interface Answer {
  /** What the answer depends on. */
  basis: string;
  isSo: Promise<boolean>;
  /** Counts until `isSo` is known. */
  last: boolean;
}

/** By question. An answer stays valid until its basis has changed. */
const answers = new Map<string, Answer>();
/** Each question takes git some twenty steps. */
const questions = createLimiter(4, { maxQueue: Number.POSITIVE_INFINITY });

/** Without an earlier answer, work that the operator has squashed would seem to wait for its merge. */
const FIRST_PATIENCE_MS = 1000;
/** After each commit of the operator's, all accepted work is compared anew. */
const PATIENCE_MS = 100;

/**
 * Whether the operator's branch has all of this work, although git doesn't count its commit as
 * merged, as after a squash.
 */
export function isContainedWork(work: AcceptedWork): Promise<boolean> {
  const question = `contained ${work.folder} ${work.commit}`;
  return answeredSoon(question, work.onto, () => isNothingToMerge(work));
}

/**
 * Answers a question about accepted work that takes git long, so only a few are asked at a time. Until
 * the answer is there, the last one counts, or no, and a later look at the board gets the new one.
 */
export function answeredSoon(
  question: string,
  basis: string,
  ask: () => Promise<boolean>,
): Promise<boolean> {
  const known = answers.get(question);
  const answer =
    known?.basis === basis ? known : newAnswer(question, basis, known?.last ?? false, ask);
  const deadline = performance.now() + (known ? PATIENCE_MS : FIRST_PATIENCE_MS);
  return byDeadline(
    () => answer.isSo,
    deadline,
    () => answer.last,
  );
}

function newAnswer(
  question: string,
  basis: string,
  last: boolean,
  ask: () => Promise<boolean>,
): Answer {
  // If the operator has committed again meanwhile, only the newer question matters.
  const askIfNewest = async () => (answers.get(question) === answer ? await ask() : answer.last);
  const isSo = questions
    .run(askIfNewest, Number.POSITIVE_INFINITY)
    .then((found) => {
      answer.last = found === true;
      return answer.last;
    })
    .catch(() => {
      // The next look asks again.
      answer.basis = "";
      return answer.last;
    });
  const answer: Answer = { basis, isSo, last };
  answers.set(question, answer);
  return answer;
}
