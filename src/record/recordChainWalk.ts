interface RecordEntry {
  hash: string;
  /** Absent on the first entry. */
  prevHash?: string | null;
}

interface RecordChainWalk {
  verifiedCount: number;
  /** The first entry that doesn't fit, and every later one. */
  tamperedCount: number;
  /** Counted from zero, from the oldest entry on. */
  brokenAt: number | null;
}

/** How far a list of linked entries, newest first, is intact. */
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
