import { withEventLogLock } from "../../record/appendLock.js";
import type { BoardEffects } from "../../record/effects.js";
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
 * therefore repeated under the lock, and the second result counts. If the lock isn't available, the
 * first result stands. A caller that holds the lock must use `walkAnchoredEventChain`, or it waits
 * for itself.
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
  return first.valid && first.anchorValid ? first : await underLock().catch(() => first);
}
