import type { ContinuityCanon } from "../../../common/board/canon.js";

/** Threads that were resolved don't count. */
export function isCanonEmpty(canon: ContinuityCanon | undefined): boolean {
  return (
    !canon ||
    (canon.decisions.length === 0 &&
      canon.currentState.length === 0 &&
      canon.openThreads.every(({ status }) => status !== "open"))
  );
}

/** The stored order once a decision is moved by one place in the list, which shows it reversed. */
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
