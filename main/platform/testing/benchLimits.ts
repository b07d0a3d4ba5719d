import { expect, test } from "vitest";

declare module "vitest" {
  interface TaskMeta {
    /** What `npm run bench` prints in its table. */
    figure?: { value: number; limit: number; unit: string };
  }
}

/** A measurement that fails when its figure is above the limit. */
export function benchLimit(
  name: string,
  limit: number,
  measure: () => Promise<number>,
  unit = "times",
): void {
  test(name, { timeout: 600_000 }, async ({ task }) => {
    const value = await measure();
    task.meta.figure = { value, limit, unit };
    expect(value).toBeLessThanOrEqual(limit);
  });
}

/** Short acts get more rounds: a single pause would distort them. */
const LEAST_ROUNDS = 7;
const LEAST_MS = 1000;

/**
 * How long each act takes, in milliseconds: the median of several rounds. They take turns, so that a
 * busy computer changes their proportions little.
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

export function median(figures: number[]): number {
  return figures.toSorted((a, b) => a - b)[figures.length >> 1] ?? 0;
}
