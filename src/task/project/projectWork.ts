import { createStore, useStore } from "zustand";

/**
 * What goes on for a project, wherever the operator is: leaving its page doesn't end it, and coming
 * back mustn't begin it a second time.
 */
type ProjectWork = "launch" | "hostedReview";

const underWay = createStore<Readonly<Record<string, Promise<unknown>>>>()(() => ({}));

function keyOf(projectId: string, work: ProjectWork): string {
  return `${work}:${projectId}`;
}

/** Whoever asks while it is under way gets the same end. */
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
