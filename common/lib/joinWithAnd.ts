/** "A", "A and B", "A, B and C"; empty for no items. */
export function joinWithAnd(items: readonly string[]): string {
  return joinWith("and", items);
}

export function joinWithOr(items: readonly string[]): string {
  return joinWith("or", items);
}

function joinWith(word: string, items: readonly string[]): string {
  if (items.length < 2) return items.join("");
  return `${items.slice(0, -1).join(", ")} ${word} ${items.at(-1)}`;
}
