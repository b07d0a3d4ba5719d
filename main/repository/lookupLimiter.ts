interface Limiter {
  /** The result of the task, or null when it never ran. */
  run<T>(task: () => Promise<T>, deadline: number): Promise<T | null>;
}

/**
 * Runs a few tasks at a time and lets some more wait. A task that exceeds its deadline still counts
 * as running until it ends, because the system is still working on it.
 */
export function createLimiter(capacity: number, { maxQueue }: { maxQueue: number }): Limiter {
  let running = 0;
  let waiting: { start(): void; giveUp(): void; deadline: number }[] = [];

  const startWaiting = () => {
    while (running < capacity) {
      const next = waiting.shift();
      if (!next) return;
      if (next.deadline <= performance.now()) next.giveUp();
      else next.start();
    }
  };
  const dropOverdue = () => {
    const now = performance.now();
    for (const entry of waiting) if (entry.deadline <= now) entry.giveUp();
    waiting = waiting.filter((entry) => entry.deadline > now);
  };

  return {
    run: (task, deadline) =>
      new Promise((resolve, reject) => {
        const start = () => {
          running += 1;
          // The task may throw immediately, which must also free its place.
          Promise.resolve()
            .then(task)
            .then(resolve, reject)
            .finally(() => {
              running -= 1;
              startWaiting();
            });
        };
        const giveUp = () => resolve(null);
        if (running >= capacity || waiting.length > 0) {
          dropOverdue();
          if (waiting.length >= maxQueue) return giveUp();
        }
        waiting.push({ start, giveUp, deadline });
        startWaiting();
      }),
  };
}
