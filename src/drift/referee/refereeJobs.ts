import type { DriftReaction } from "../driftReactions.js";

/** One return, with the decisions that it may go against, for an independent referee. */
export interface RefereeJob {
  taskId: string;
  signalId: string;
  laneId: string;
  decisions: readonly { id: string; summary: string }[];
}

interface RefereePlan {
  jobs: readonly RefereeJob[];
  /** No company would be independent of these agents. */
  withoutReferee: readonly RefereeJob[];
}

export function planRefereeJobs(asked: {
  escalations: readonly DriftReaction[];
  /** Returns that were checked before. */
  alreadyRun: ReadonlySet<string>;
  hasReferee: (laneId: string) => boolean;
}): RefereePlan {
  const fresh = jobsOf(asked.escalations).filter(({ signalId }) => !asked.alreadyRun.has(signalId));
  const checkable = fresh.filter(({ laneId }) => asked.hasReferee(laneId));
  return { jobs: checkable, withoutReferee: fresh.filter((job) => !checkable.includes(job)) };
}

/** Puts all decisions that a return goes against into one check. */
function jobsOf(escalations: readonly DriftReaction[]): RefereeJob[] {
  const jobs = new Map<string, RefereeJob>();
  for (const { taskId, signalId, laneId, flag } of escalations) {
    const decisions = jobs.get(signalId)?.decisions ?? [];
    const decision = { id: flag.contradictedDecisionId, summary: flag.decisionText };
    jobs.set(signalId, { taskId, signalId, laneId, decisions: [...decisions, decision] });
  }
  return [...jobs.values()];
}
