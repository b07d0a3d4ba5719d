import { laneControlId } from "../../../common/board/lanes.js";
import type { AcceptedTask, RecentDispatch } from "../../../common/board/opsSnapshot.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { unmergedBranches } from "../../repository/git/unmergedBranches.js";
import { otherHolderOf } from "../lanes/copyHolder.js";

/**
 * Marks the accepted work that the operator's branch already has. He may have merged it by hand,
 * which no record tells.
 */
export async function withMerges(
  accepted: readonly AcceptedTask[],
  dispatches: readonly RecentDispatch[],
  boardFolderPath: string,
): Promise<AcceptedTask[]> {
  const pins = new Map(
    dispatches.map(({ taskId, agentId, agent, pin }) => [
      laneControlId(taskId, agentId ?? agent),
      pin,
    ]),
  );
  const branches = new Map<string, Promise<ReadonlySet<string> | null>>();
  return await Promise.all(
    accepted.map(async (task) => {
      const pin = task.agent ? pins.get(laneControlId(task.taskId, task.agent)) : undefined;
      const copy = textOrAbsent(pin?.sandboxWorkspace);
      const branch = textOrAbsent(pin?.sandboxBranch);
      if (task.isMerged || copy === undefined || branch === undefined) return task;
      const repository = await repositoryOfCopy(copy);
      const asked = branches.get(repository) ?? unmergedBranches(repository);
      branches.set(repository, asked);
      const unmerged = await asked;
      // Without an answer, for example from a disk that isn't connected, the work counts as not
      // merged yet.
      const isWaiting =
        unmerged === null ||
        // The lane's own branch is gone if another board has taken its name.
        (unmerged.has(branch) && (await otherHolderOf(copy, boardFolderPath)) === null);
      return isWaiting ? task : { ...task, isMerged: true };
    }),
  );
}
