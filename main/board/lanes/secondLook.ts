import { withEventLogLock } from "../../record/appendLock.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { EventLockWedgedError } from "../../record/errors.js";
import { type AnchoredEventChainWalk, walkAnchoredEventChain } from "../../record/headRecords.js";

interface Options {
  effects?: BoardEffects;
  /**
   * The first walk checks every record again. The second continues from there, so that it holds the
   * lock only briefly.
   */
  fresh?: boolean;
}

/**
 * Reads the chain for callers that don't hold the append lock. While another program is writing,
 * the log and its head records disagree for a moment. A walk that fails or doesn't verify is
 * therefore repeated under the lock, and the second result counts. If the lock isn't available, one
 * that verifies between two entries of the other program counts, or else the first. A caller that
 * holds the lock must use `walkAnchoredEventChain`, or it waits for itself.
 */
export async function walkWithSecondLook(
  eventPath: string,
  { fresh, effects }: Options = {},
): Promise<AnchoredEventChainWalk> {
  const options = { effects };
  const secondWalk = () => walkAnchoredEventChain(eventPath, options);
  const underLock = () =>
    withEventLogLock(eventPath, secondWalk, { ...options, wrote: () => false });
  let first: AnchoredEventChainWalk;
  try {
    first = await walkAnchoredEventChain(eventPath, { ...options, fresh });
  } catch (error) {
    return await underLock().catch(() => Promise.reject(error));
  }
  if (first.anchorValid) return first;
  return await underLock().catch((error: unknown) =>
    // The program that held the lock has ended, so nobody is writing.
    error instanceof EventLockWedgedError ? first : lookBetweenEntries(eventPath, first, effects),
  );
}

/** On a busy computer, a program that writes all the time can keep others from the lock for long. */
const BETWEEN_ENTRIES_MS = 2000;

async function lookBetweenEntries(
  eventPath: string,
  first: AnchoredEventChainWalk,
  effects: BoardEffects = realEffects,
): Promise<AnchoredEventChainWalk> {
  const start = effects.elapsed();
  while (effects.elapsed() - start < BETWEEN_ENTRIES_MS) {
    await effects.pause(20);
    const next = await walkAnchoredEventChain(eventPath, { effects }).catch(() => first);
    if (next.anchorValid) return next;
  }
  return first;
}
