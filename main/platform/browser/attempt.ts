/** For whatever needs no answer: a window that is closing refuses everything. */
export function attempt(work: Promise<unknown>): void {
  work.catch(() => {});
}
