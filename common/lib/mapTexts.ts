/**
 * A copy of the value with `change` applied to every string in it, at any depth.
 */
export function mapTexts<T>(value: T, change: (text: string) => string): T {
  return mapLeaves(value, (leaf) => (typeof leaf === "string" ? change(leaf) : leaf));
}

/**
 * The same for everything that is neither a list nor an object. `name` is that of the member that
 * holds it.
 */
export function mapLeaves<T>(
  value: T,
  change: (leaf: unknown, name?: string) => unknown,
  name?: string,
): T;
export function mapLeaves(
  value: unknown,
  change: (leaf: unknown, name?: string) => unknown,
  name?: string,
): unknown {
  if (Array.isArray(value)) return value.map((entry) => mapLeaves(entry, change));
  if (typeof value !== "object" || value === null) return change(value, name);
  return Object.fromEntries(
    Object.entries(value).map(([member, part]) => [member, mapLeaves(part, change, member)]),
  );
}
