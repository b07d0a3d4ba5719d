import type { CopyAtCommit } from "../../copies/copyView.js";
import { isNothingToMerge } from "../../merging/laneHistory.js";
import { byDeadline } from "../../platform/deadlines.js";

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
let newest: Promise<unknown> = Promise.resolve();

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
 * Answers a question about accepted work that takes git several steps, so one is asked after the
 * other. Until the answer is there, the last one counts, or no, and a later look at the board gets
 * the new one.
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
  const isSo = newest
    // If the operator has committed again meanwhile, only the newer question matters.
    .then(() => (answers.get(question) === answer ? ask() : answer.last))
    .then((found) => {
      answer.last = found;
      return found;
    })
    .catch(() => {
      // The next look asks again.
      answer.basis = "";
      return answer.last;
    });
  const answer: Answer = { basis, isSo, last };
  newest = isSo;
  answers.set(question, answer);
  return answer;
}
