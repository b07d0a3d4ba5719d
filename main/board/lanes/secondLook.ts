import { withEventLogLock } from "../../record/appendLock.js";
import type { BoardEffects } from "../../record/effects.js";
import { type AnchoredEventChainWalk, walkAnchoredEventChain } from "../../record/headRecords.js";

interface Options {
  effects?: BoardEffects;
  /** The first walk checks every record again. The second goes on from there, so that nobody waits long. */
  fresh?: boolean;
}

/**
 * The anchored walk for readers without the append lock. Between another writer's line and its
 * head records the two disagree for a moment; so a walk that fails or does not verify is done once
 * more under the lock, and that answer is believed. When the lock can't be had, the first stands.
 * Never call it while holding the lock: take `walkAnchoredEventChain` there.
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
