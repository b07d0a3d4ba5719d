import { performance } from "node:perf_hooks";

/** Splits a long computation, so that other work of this process can run in between. */
export interface Slices {
  /** Whether it is time to pause. `steps` says how much was done since the last call. */
  isDue(steps: number): boolean;
  /** Pauses. Throws when the time limit has passed. */
  rest(): Promise<void>;
}

const SLICE_MS = 10;
/** This many small steps take much less time than one slice. */
const STEPS_PER_LOOK = 100_000;

export function cutIntoSlices(limit?: { ms: number; overdue: () => Error }): Slices {
  const end = performance.now() + (limit?.ms ?? 0);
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
      if (limit && performance.now() >= end) throw limit.overdue();
      await new Promise((resolve) => setImmediate(resolve));
      sliceEnd = performance.now() + SLICE_MS;
    },
  };
}

/** Calls `judge` for each non-empty line of a long text and joins the results. */
export async function flatMapLines<Found>(
  text: string,
  judge: (line: string, lineNumber: number) => readonly Found[],
): Promise<Found[]> {
  const slices = cutIntoSlices();
  const found: Found[] = [];
  for (let start = 0, number = 1; start < text.length; number++) {
    const feed = text.indexOf("\n", start);
    const end = feed === -1 ? text.length : feed;
    const line = text.slice(start, text[end - 1] === "\r" ? end - 1 : end);
    if (line !== "") found.push(...judge(line, number));
    if (slices.isDue(line.length)) await slices.rest();
    start = end + 1;
  }
  return found;
}
