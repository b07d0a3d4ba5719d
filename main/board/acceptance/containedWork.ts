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

/** The last answer for each copy. It stays valid until one of the two branches has moved. */
const answers = new Map<string, { commits: string; isContained: Promise<boolean> }>();
let newest: Promise<unknown> = Promise.resolve();

/**
 * Whether the operator's branch has all of this work, although git doesn't count it as merged. One
 * question is asked after the other, because each takes git several steps.
 */
export function isContainedWork(work: AcceptedWork): Promise<boolean> {
  const commits = `${work.onto} ${work.commit}`;
  const known = answers.get(work.copy);
  if (known?.commits === commits) return known.isContained;
  const isContained = newest
    .then(() => compare(work))
    .catch(() => {
      answers.delete(work.copy);
      return false;
    });
  newest = isContained;
  answers.set(work.copy, { commits, isContained });
  return isContained;
}

async function compare({ eventPath, taskId, copy, commit }: AcceptedWork): Promise<boolean> {
  const origin = originOf(await findPinnedDispatch(eventPath, taskId, copy));
  return await isNothingToMerge({ folder: copy, commit, origin });
}
