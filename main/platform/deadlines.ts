/**
 * The work's result, or the late answer once the deadline has passed. Work that comes too late goes on
 * by itself, and nobody hears of it. Without a deadline the work's own result is the answer.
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

/** The work's result, or `TIMED_OUT` once the time has passed. A failure of the work is passed on. */
export function bounded<T>(work: () => Promise<T>, ms: number): Promise<T | typeof TIMED_OUT> {
  return byDeadline(work, performance.now() + ms, () => TIMED_OUT);
}
