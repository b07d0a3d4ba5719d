/**
 * A copy of the value with `change` applied to every string in it, at any depth. `name` is that of
 * the member that holds the string.
 */
export function mapTexts<T>(
  value: T,
  change: (text: string, name?: string) => string,
  name?: string,
): T;
export function mapTexts(
  value: unknown,
  change: (text: string, name?: string) => string,
  name?: string,
): unknown {
  if (typeof value === "string") return change(value, name);
  if (Array.isArray(value)) return value.map((entry) => mapTexts(entry, change));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([member, part]) => [member, mapTexts(part, change, member)]),
  );
}
