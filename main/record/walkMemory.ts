import type { BoardEventRecord } from "../../common/board/boardRecord.js";

/**
 * Caches what `derive` returns for a list of records, for as long as the list exists. An unchanged
 * log gives the same frozen list; for other lists nothing is cached.
 */
export function rememberedWithWalk<Derived extends object>(
  derive: (records: readonly BoardEventRecord[]) => Derived,
): (records: readonly BoardEventRecord[]) => Derived {
  const known = new WeakMap<readonly BoardEventRecord[], Derived>();
  return (records) => {
    if (!Object.isFrozen(records)) return derive(records);
    const remembered = known.get(records) ?? derive(records);
    known.set(records, remembered);
    return remembered;
  };
}
