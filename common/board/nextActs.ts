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

/**
 * The lane whose next step is the operator's next on the whole task, if anything can be done. Until he
 * has answered an agent, nothing else can be done. What he has just asked for comes before what
 * another agent couldn't finish. A late return that he has opened waits for nothing.
 */
export function nextLane({ lanes }: Pick<TaskStanding, "lanes">): LaneStanding | undefined {
  const open = lanes.filter(({ acts, lateReturn }) => acts.length > 0 && !lateReturn?.isOpened);
  const [first] = open;
  return (
    open.find(({ asksOperator }) => asksOperator) ??
    (first?.stage === "ended" ? open.find(isToRunAfterRequest) : undefined) ??
    first
  );
}

/** The operator asked for changes, and its agent waits for the run that makes them. */
export function isToRunAfterRequest({ stage, isSentBack, acts: [next] }: LaneStanding): boolean {
  return stage === "given" && isSentBack && (next === "run" || next === "handOver");
}
