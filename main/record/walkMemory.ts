import type { BoardEventRecord } from "../../common/board/boardRecord.js";

/**
 * Keeps what `derive` makes of a walk's records for as long as the walk itself is remembered: the
 * same bytes of the log give the same frozen list. Other lists are derived anew each time.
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
