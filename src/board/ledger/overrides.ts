import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";

/**
 * The tasks that were accepted without passing checks. A later change request takes that back, and so
 * does an accept of work that passed them.
 */
export function overrideAcceptedTaskIds(
  ops: Pick<OpsSnapshot, "acceptOverrides" | "changeRequests" | "acceptedTasks"> | null | undefined,
): ReadonlySet<string> {
  if (!ops) return new Set();
  const takenBack = newestByTask([...ops.changeRequests, ...ops.acceptedTasks]);
  const overridden = [...newestByTask(ops.acceptOverrides)].filter(
    ([taskId, position]) => position >= (takenBack.get(taskId) ?? 0),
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
