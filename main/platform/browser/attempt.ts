/**
 * Ignores errors of calls whose result doesn't matter. A window that is closing refuses everything.
 */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
