import { bench } from "vitest";

/** Short acts get more runs: a single pause would distort them. */
const LEAST_RUNS = 7;
const LEAST_MS = 1000;

/**
 * How long each act takes, in milliseconds. They take turns, and the fastest run of each counts, so
 * that a busy computer changes their proportions little.
 */
export async function fastestMs(...acts: (() => Promise<unknown>)[]): Promise<number[]> {
  const fastest = acts.map(() => Number.POSITIVE_INFINITY);
  const end = performance.now() + LEAST_MS;
  for (let run = 0; run < LEAST_RUNS || performance.now() < end; run++) {
    for (const [index, act] of acts.entries()) {
      const start = performance.now();
      await act();
      fastest[index] = Math.min(fastest[index] ?? 0, performance.now() - start);
    }
  }
  return fastest;
}

let unmeasured = 0;
const cleanUps: (() => Promise<unknown>)[] = [];

/** Runs after the file's last `benchLimit`. Vitest's own hooks don't run for benchmarks. */
export function afterBenchmarks(cleanUp: () => Promise<unknown>): void {
  cleanUps.push(cleanUp);
}

/** A benchmark that fails when the measured value is above its limit. */
export function benchLimit(
  name: string,
  limit: number,
  measure: () => Promise<number>,
  unit = "times",
): void {
  let value: number | undefined;
  unmeasured += 1;
  bench(
    name,
    async () => {
      if (value !== undefined) return;
      value = await measure().finally(async () => {
        unmeasured -= 1;
        if (unmeasured === 0) for (const cleanUp of cleanUps) await cleanUp();
      });
      const text = `${name}: ${value.toFixed(2)} ${unit}, at most ${limit}`;
      if (value > limit) throw new Error(text);
      console.log(text);
    },
    // The warm-up measures: a benchmark that fails any later never ends.
    { iterations: 1, time: 1, warmupIterations: 1, warmupTime: 1, throws: true },
  );
}
