import type { ContinuityCanon } from "../../../common/board/canon.js";

/** Resolved threads don't count. */
export function isCanonEmpty(canon: ContinuityCanon | undefined): boolean {
  return (
    !canon ||
    (canon.decisions.length === 0 &&
      canon.currentState.length === 0 &&
      canon.openThreads.every(({ status }) => status !== "open"))
  );
}

/**
 * The new order after moving a decision up or down by one. The list on screen is in reverse order.
 */
export function reorderedDecisionIds(
  { decisions }: Pick<ContinuityCanon, "decisions">,
  decisionId: string,
  direction: "up" | "down",
): string[] | undefined {
  const ids = decisions.map(({ id }) => id);
  const at = ids.indexOf(decisionId);
  const target = direction === "up" ? at + 1 : at - 1;
  const other = ids[target];
  if (at === -1 || other === undefined) return undefined;
  return ids.with(at, other).with(target, decisionId);
}
