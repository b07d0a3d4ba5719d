import { expect, test } from "vitest";

declare module "vitest" {
  interface TaskMeta {
    /** The values that `npm run bench` prints in its table. */
    figure?: { value: number; limit: number; unit: string };
  }
}

/**
 * Defines a measurement that fails when its result exceeds the limit, also twice more: other load on
 * the computer can distort a single one.
 */
export function benchLimit(
  name: string,
  limit: number,
  measure: () => Promise<number>,
  unit = "times",
): void {
  test(name, { timeout: 600_000, retry: 2 }, async ({ task }) => {
    const value = await measure();
    task.meta.figure = { value, limit, unit };
    expect(value).toBeLessThanOrEqual(limit);
  });
}

/** Short actions are repeated more often, because a single pause would distort them. */
const LEAST_ROUNDS = 7;
const LEAST_MS = 2000;

/**
 * The median time of each action in milliseconds. The actions take turns, so that other load on the
 * computer affects them equally.
 */
export async function medianMs(...acts: (() => Promise<unknown>)[]): Promise<number[]> {
  const times = acts.map((): number[] => []);
  const end = performance.now() + LEAST_MS;
  for (let round = 0; round < LEAST_ROUNDS || performance.now() < end; round++) {
    for (const [index, act] of acts.entries()) {
      const start = performance.now();
      await act();
      times[index]?.push(performance.now() - start);
    }
  }
  return times.map(median);
}

/** For measurements that time themselves: the least that each gives in three turns. */
export async function leastOfTurns(...measures: (() => Promise<number>)[]): Promise<number[]> {
  const least = measures.map(() => Number.POSITIVE_INFINITY);
  for (let turn = 0; turn < 3; turn += 1) {
    for (const [index, measure] of measures.entries()) {
      least[index] = Math.min(least[index] ?? 0, await measure());
    }
  }
  return least;
}

export function median(figures: number[]): number {
  return figures.toSorted((a, b) => a - b)[figures.length >> 1] ?? 0;
}
