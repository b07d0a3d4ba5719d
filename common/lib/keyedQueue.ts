/** Runs tasks with the same key one after another, and tasks with different keys in parallel. */
export interface KeyedQueue {
  /**
   * Waits for all earlier tasks of `key`, then runs `task`. A failed task doesn't stop the next
   * one. A task must not wait for another one with its own key, or both wait forever.
   */
  run<T>(key: string, task: () => Promise<T>): Promise<T>;
  isBusy(key: string): boolean;
  /** Resolves when no task of any key is left. */
  whenIdle(): Promise<void>;
}

export function createKeyedQueue(): KeyedQueue {
  const tails = new Map<string, Promise<unknown>>();

  return {
    run(key, task) {
      const previous = tails.get(key);
      const result = previous ? previous.then(task) : Promise.resolve().then(task);
      const tail = result.catch(() => {});
      tails.set(key, tail);
      void tail.then(() => {
        if (tails.get(key) === tail) tails.delete(key);
      });
      return result;
    },
    isBusy: (key) => tails.has(key),
    async whenIdle() {
      while (tails.size > 0) await Promise.all(tails.values());
    },
  };
}
