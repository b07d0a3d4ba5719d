import { byDeadline } from "../../platform/deadlines.js";
import { isNothingToMerge } from "../../verify/laneHistory.js";
import { findPinnedDispatch, originOf } from "./pinnedDispatch.js";

interface AcceptedWork {
  eventPath: string;
  taskId: string;
  copy: string;
  commit: string;
  /** The last commit of the operator's branch. */
  onto: string;
}

interface Answer {
  commits: string;
  isContained: Promise<boolean>;
  /** Counts until `isContained` is known. */
  last: boolean;
}

/** By copy. An answer stays valid until one of the two branches has moved. */
const answers = new Map<string, Answer>();
let newest: Promise<unknown> = Promise.resolve();

/** After each commit of the operator's, all accepted work is compared anew. */
const PATIENCE_MS = 3000;

/**
 * Whether the operator's branch has all of this work, although git doesn't count it as merged. One
 * question is asked after the other, because each takes git several steps. If that takes long, the
 * last answer counts, and a later look at the board gets the new one.
 */
export function isContainedWork(work: AcceptedWork, ask = compare): Promise<boolean> {
  const commits = `${work.onto} ${work.commit}`;
  const known = answers.get(work.copy);
  const answer =
    known?.commits === commits ? known : newAnswer(work, commits, known?.last ?? false, ask);
  const deadline = performance.now() + PATIENCE_MS;
  return byDeadline(
    () => answer.isContained,
    deadline,
    () => answer.last,
  );
}

function newAnswer(work: AcceptedWork, commits: string, last: boolean, ask: typeof compare) {
  const isContained = newest
    .then(() => ask(work))
    .then((found) => {
      answer.last = found;
      return found;
    })
    .catch(() => {
      answers.delete(work.copy);
      return false;
    });
  const answer: Answer = { commits, isContained, last };
  newest = isContained;
  answers.set(work.copy, answer);
  return answer;
}

async function compare({ eventPath, taskId, copy, commit }: AcceptedWork): Promise<boolean> {
  const origin = originOf(await findPinnedDispatch(eventPath, taskId, copy));
  return await isNothingToMerge({ folder: copy, commit, origin });
}
