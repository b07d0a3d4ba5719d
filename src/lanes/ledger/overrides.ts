import type { OpsSnapshot, OverrideCause } from "../../../common/board/opsSnapshot.js";

/**
 * The tasks that were accepted although checks hadn't passed. A later accept of work that passed
 * cancels that, and so does a change request that ended the accept.
 */
export function overrideAcceptedTaskIds(
  ops: Pick<OpsSnapshot, "acceptOverrides" | "changeRequests" | "acceptedTasks"> | null | undefined,
): ReadonlySet<string> {
  if (!ops) return new Set();
  const accepted = newestByTask(ops.acceptedTasks);
  const sentBack = newestByTask(ops.changeRequests);
  const overridden = [...newestByTask(ops.acceptOverrides)].filter(
    ([taskId, position]) => position >= (accepted.get(taskId) ?? sentBack.get(taskId) ?? 0),
  );
  return new Set(overridden.map(([taskId]) => taskId));
}

/** Why the task's newest override was needed. */
export function overrideCauseOf(
  ops: OpsSnapshot | null,
  taskId: string,
): OverrideCause | undefined {
  return ops?.acceptOverrides.findLast((override) => override.taskId === taskId)?.cause;
}

/** Says it of work that was accepted all the same. */
export function overrideText(cause: OverrideCause | undefined): string {
  return cause ? CAUSES[cause] : "its checks had not passed";
}

const CAUSES: Readonly<Record<OverrideCause, string>> = {
  noChecks: "no checks had run",
  scope: "it changed files outside its scope",
};

function newestByTask(
  records: readonly { taskId: string; chainPosition: number }[],
): ReadonlyMap<string, number> {
  const newest = new Map<string, number>();
  for (const { taskId, chainPosition } of records) {
    newest.set(taskId, Math.max(chainPosition, newest.get(taskId) ?? 0));
  }
  return newest;
}
