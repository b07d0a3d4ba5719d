/**
 * The result of the work, or `late()` when the deadline passes first. The work then continues, and
 * its result is ignored. Without a deadline, it simply waits.
 */
export async function byDeadline<T, L = T>(
  work: () => Promise<T>,
  deadline: number | undefined,
  late: () => L,
): Promise<T | L> {
  if (deadline === undefined) return await work();
  const left = deadline - performance.now();
  if (left <= 0) return late();
  let timer: NodeJS.Timeout | undefined;
  const overdue = new Promise<L>((resolve) => {
    timer = setTimeout(() => resolve(late()), left);
    timer.unref();
  });
  try {
    return await Promise.race([work(), overdue]);
  } finally {
    clearTimeout(timer);
  }
}

export const TIMED_OUT = Symbol("timed out");

/** The result of the work, or `TIMED_OUT` when it takes longer. Errors of the work are thrown. */
export function bounded<T>(work: () => Promise<T>, ms: number): Promise<T | typeof TIMED_OUT> {
  return byDeadline(work, performance.now() + ms, () => TIMED_OUT);
}

const STEP_MS = 1000;

/**
 * Calls `act` when this much time has passed while the computer was awake. What has a limit sleeps
 * with it, but on macOS and Windows, timers count that time too. So only two seconds of it count.
 * Returns a function that cancels the call. The wait doesn't keep this process alive.
 */
export function afterTimeAwake(ms: number, act: () => void): () => void {
  let left = ms;
  let timer: NodeJS.Timeout;
  const nextStep = () => {
    const begun = performance.now();
    const endStep = () => {
      left -= Math.min(performance.now() - begun, 2 * STEP_MS);
      if (left > 0) nextStep();
      else act();
    };
    timer = setTimeout(endStep, Math.min(left, STEP_MS));
    timer.unref();
  };
  nextStep();
  return () => clearTimeout(timer);
}
