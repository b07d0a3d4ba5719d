import type { LaneStanding, StandingAct, TaskStanding } from "./standing.js";

/**
 * The lanes whose next step is one of these acts. Several agents can work on one task, and each may
 * wait for something else, so whoever offers an act offers it for each of these lanes.
 */
export function lanesWithNext(
  { lanes }: Pick<TaskStanding, "lanes">,
  ...acts: readonly StandingAct[]
): readonly LaneStanding[] {
  return lanes.filter(({ acts: [next] }) => next !== undefined && acts.includes(next));
}

/** The operator asked for changes, and its agent waits for the run that makes them. */
export function isToRunAfterRequest({ stage, isSentBack, acts: [next] }: LaneStanding): boolean {
  return stage === "given" && isSentBack && (next === "run" || next === "handOver");
}
