/**
 * Returns `next`, but reuses every part of `held` that is equal. Data that is read again and again
 * then keeps its identity, so nothing that depends on it is recomputed or re-rendered.
 */
export function keepUnchanged<T>(held: T, next: T): T;
export function keepUnchanged(held: unknown, next: unknown): unknown {
  if (Object.is(held, next)) return held;
  if (Array.isArray(held) && Array.isArray(next)) return keepItems(held, next);
  if (!isRecord(held) || !isRecord(next)) return next;
  const entries = Object.entries(next).map(
    ([key, part]) => [key, keepUnchanged(held[key], part)] as const,
  );
  const isEqual =
    entries.length === Object.keys(held).length &&
    entries.every(([key, part]) => Object.hasOwn(held, key) && Object.is(part, held[key]));
  return isEqual ? held : Object.fromEntries(entries);
}

/**
 * Items with an id are matched by it rather than by position, since new items are often added at
 * the start.
 */
function keepItems(held: readonly unknown[], next: readonly unknown[]): readonly unknown[] {
  const byId = new Map(held.map((item) => [idOf(item), item]));
  const items = next.map((item, at) => {
    const id = idOf(item);
    return keepUnchanged(id === undefined ? held[at] : byId.get(id), item);
  });
  return keepList(held, items);
}

/** Returns the held list if it has the very same items. */
export function keepList<Item>(held: readonly Item[], next: readonly Item[]): readonly Item[] {
  const isSame = next.length === held.length && next.every((item, at) => item === held[at]);
  return isSame ? held : next;
}

function idOf(item: unknown): unknown {
  return isRecord(item) ? (item.id ?? item.chainHash) : undefined;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
