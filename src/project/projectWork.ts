import { createStore, useStore } from "zustand";

/**
 * Work for a project that continues when the operator leaves its page. When he returns, it must not
 * start a second time.
 */
type ProjectWork =
  /** All of a launch, from the operator's press on. */
  | "launch"
  /** The part after all questions, in which the agents get their task. */
  | "dispatch"
  | "hostedReview"
  | "comparison";

const underWay = createStore<Readonly<Record<string, Promise<unknown>>>>()(() => ({}));

function keyOf(projectId: string, work: ProjectWork): string {
  return `${work}:${projectId}`;
}

/** If the same work is already running, returns its result instead of starting it again. */
export function runForProject<Outcome>(
  projectId: string,
  work: ProjectWork,
  run: () => Promise<Outcome>,
): Promise<Outcome> {
  const key = keyOf(projectId, work);
  const running = underWay.getState()[key] as Promise<Outcome> | undefined;
  if (running) return running;
  const begun = run().finally(() =>
    underWay.setState(({ [key]: _ended, ...others }) => others, true),
  );
  underWay.setState({ [key]: begun });
  return begun;
}

export function isUnderWay(projectId: string, work: ProjectWork): boolean {
  return keyOf(projectId, work) in underWay.getState();
}

export function useProjectWork(projectId: string, work: ProjectWork): boolean {
  return useStore(underWay, (all) => keyOf(projectId, work) in all);
}
