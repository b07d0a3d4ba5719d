import type { CopyAtCommit } from "../../copies/copyView.js";
import { isNothingToMerge } from "../../merging/laneHistory.js";
import { byDeadline } from "../../platform/deadlines.js";

interface AcceptedWork extends CopyAtCommit {
  /** The last commit of the operator's branch. */
  onto: string;
}

interface Answer {
  onto: string;
  isContained: Promise<boolean>;
  /** Counts until `isContained` is known. */
  last: boolean;
}

/** By folder and accepted commit. An answer stays valid until the operator's branch has moved. */
const answers = new Map<string, Answer>();
let newest: Promise<unknown> = Promise.resolve();

/** Without an earlier answer, work that he has squashed would seem to wait for its merge. */
const FIRST_PATIENCE_MS = 1000;
/** After each commit of the operator's, all accepted work is compared anew. */
const PATIENCE_MS = 100;

/**
 * Whether the operator's branch has all of this work, although git doesn't count its commit as
 * merged, as after a squash. One question is asked after the other, because each takes git several
 * steps. Until the answer is there, the last one counts, and a later look at the board gets the new
 * one.
 */
export function isContainedWork(work: AcceptedWork, ask = isNothingToMerge): Promise<boolean> {
  const place = `${work.folder} ${work.commit}`;
  const known = answers.get(place);
  const answer =
    known?.onto === work.onto ? known : newAnswer(place, work, known?.last ?? false, ask);
  const deadline = performance.now() + (known ? PATIENCE_MS : FIRST_PATIENCE_MS);
  return byDeadline(
    () => answer.isContained,
    deadline,
    () => answer.last,
  );
}

function newAnswer(
  place: string,
  work: AcceptedWork,
  last: boolean,
  ask: typeof isNothingToMerge,
): Answer {
  const isContained = newest
    // If the operator has committed again meanwhile, only the newer question matters.
    .then(() => (answers.get(place) === answer ? ask(work) : answer.last))
    .then((found) => {
      answer.last = found;
      return found;
    })
    .catch(() => {
      answers.delete(place);
      return false;
    });
  const answer: Answer = { onto: work.onto, isContained, last };
  newest = isContained;
  answers.set(place, answer);
  return answer;
}
