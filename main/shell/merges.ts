/**
 * The merges that the operator asked for. The hooks of his repository can make each take minutes,
 * and one that the process doesn't see to its end is missing on the record.
 */
export interface Merges {
  run<Result>(merge: () => Promise<Result>): Promise<Result>;
  areUnderWay(): boolean;
  whenDone(): Promise<void>;
  /** From now on none begins. */
  close(): void;
}

export function createMerges(): Merges {
  const underWay = new Set<Promise<unknown>>();
  let isClosed = false;
  return {
    async run(merge) {
      if (isClosed) throw new Error("Ostrand is closing, so nothing was merged.");
      const done = merge();
      underWay.add(done);
      try {
        return await done;
      } finally {
        underWay.delete(done);
      }
    },
    areUnderWay: () => underWay.size > 0,
    async whenDone() {
      while (underWay.size > 0) await Promise.allSettled(underWay);
    },
    close() {
      isClosed = true;
    },
  };
}
