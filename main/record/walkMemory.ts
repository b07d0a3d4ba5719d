import type { BoardEventRecord } from "../../common/board/boardRecord.js";

/** Replaced once what was derived before doesn't count any more. */
let period = {};

/**
 * Caches what `derive` returns for a list of records, for as long as the list exists. An unchanged
 * log gives the same frozen list; for other lists nothing is cached.
 */
export function rememberedWithWalk<Derived extends object>(
  derive: (records: readonly BoardEventRecord[]) => Derived,
): (records: readonly BoardEventRecord[]) => Derived {
  let known = new WeakMap<readonly BoardEventRecord[], Derived>();
  let since = period;
  return (records) => {
    if (!Object.isFrozen(records)) return derive(records);
    if (since !== period) known = new WeakMap();
    since = period;
    const remembered = known.get(records) ?? derive(records);
    known.set(records, remembered);
    return remembered;
  };
}

/** For what this profile notes beside the record, and what is derived from both. */
export function forgetDerived(): void {
  period = {};
}
