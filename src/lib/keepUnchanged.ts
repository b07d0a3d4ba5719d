/**
 * The new value, made of the parts of the held one that are equal. What is read again and again
 * then stays the same object, and nothing that depends on it is worked out or drawn anew.
 */
export function keepUnchanged<T>(held: T, next: T): T;
export function keepUnchanged(held: unknown, next: unknown): unknown {
  if (Object.is(held, next) || !isPlain(held) || !isPlain(next)) return next;
  if (Array.isArray(held) !== Array.isArray(next)) return next;
  const keys = Object.keys(next);
  let isEqual = keys.length === Object.keys(held).length;
  const kept = keys.map((key) => {
    const part = keepUnchanged(held[key], next[key]);
    isEqual &&= Object.hasOwn(held, key) && Object.is(part, held[key]);
    return [key, part] as const;
  });
  if (isEqual) return held;
  return Array.isArray(next) ? kept.map(([, part]) => part) : Object.fromEntries(kept);
}

/** An object or list such as parsed JSON has. */
function isPlain(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === Array.prototype;
}
