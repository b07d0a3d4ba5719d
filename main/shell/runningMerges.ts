/** The merges that the operator asked for. The hooks of his repository can make each take minutes. */
export interface Merges {
  /** The signal tells the merge that nobody waits for it any more. */
  run<Result>(merge: (left: AbortSignal) => Promise<Result>): Promise<Result>;
  areUnderWay(): boolean;
  whenDone(): Promise<void>;
  /** From now on none begins, and those under way end as soon as they can. */
  close(): void;
}

export function createMerges(): Merges {
  const underWay = new Set<Promise<unknown>>();
  const end = new AbortController();
  return {
    async run(merge) {
      end.signal.throwIfAborted();
      const done = merge(end.signal);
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
      end.abort(new Error("Ostrand is closing, so nothing was merged."));
    },
  };
}
