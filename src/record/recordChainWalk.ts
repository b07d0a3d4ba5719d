interface RecordEntry {
  hash: string;
  /** Absent on the first entry. */
  prevHash?: string | null;
}

interface RecordChainWalk {
  verifiedCount: number;
  /** The number of entries from the first broken link to the end. */
  tamperedCount: number;
  /** The index of the first broken link, counted from the oldest entry. */
  brokenAt: number | null;
}

/** Checks the links of a list of entries, newest first, and says how far it is intact. */
export function walkRecordChain(entries: readonly RecordEntry[]): RecordChainWalk {
  const seen = new Set<string>();
  let previous: string | null = null;
  for (const { hash, prevHash = null } of entries.toReversed()) {
    if (!hash || seen.has(hash) || prevHash !== previous) break;
    seen.add(hash);
    previous = hash;
  }
  const verifiedCount = seen.size;
  const tamperedCount = entries.length - verifiedCount;
  return { verifiedCount, tamperedCount, brokenAt: tamperedCount > 0 ? verifiedCount : null };
}
