import { performance } from "node:perf_hooks";

/**
 * Cuts a long computation into slices, so that other work of this process runs in between, and ends it
 * at a time limit.
 */
export interface Slices {
  /** Whether other work has waited long enough. `steps` is the size of what was done since. */
  isDue(steps: number): boolean;
  /** Lets it run. Fails with `overdue` once the time limit has passed. */
  rest(): Promise<void>;
}

const SLICE_MS = 10;
/** So many small steps take well below a slice. */
const STEPS_PER_LOOK = 100_000;

export function cutIntoSlices(limitMs: number, overdue: () => Error): Slices {
  const end = performance.now() + limitMs;
  let sliceEnd = performance.now() + SLICE_MS;
  let done = 0;
  return {
    isDue(steps) {
      done += steps;
      if (done < STEPS_PER_LOOK) return false;
      done = 0;
      return performance.now() >= sliceEnd;
    },
    async rest() {
      if (performance.now() >= end) throw overdue();
      await new Promise((resolve) => setImmediate(resolve));
      sliceEnd = performance.now() + SLICE_MS;
    },
  };
}
