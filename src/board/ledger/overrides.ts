import type { OpsSnapshot } from "../../../common/opsSnapshot.js";

/** The tasks that were accepted without passing checks. A later change request takes that back. */
export function overrideAcceptedTaskIds(
  ops: Pick<OpsSnapshot, "acceptOverrides" | "changeRequests"> | null | undefined,
): ReadonlySet<string> {
  if (!ops) return new Set();
  const changeRequests = newestByTask(ops.changeRequests);
  const overridden = [...newestByTask(ops.acceptOverrides)].filter(
    ([taskId, position]) => position > (changeRequests.get(taskId) ?? 0),
  );
  return new Set(overridden.map(([taskId]) => taskId));
}

function newestByTask(
  records: readonly { taskId: string; chainPosition: number }[],
): ReadonlyMap<string, number> {
  const newest = new Map<string, number>();
  for (const { taskId, chainPosition } of records) {
    newest.set(taskId, Math.max(chainPosition, newest.get(taskId) ?? 0));
  }
  return newest;
}
