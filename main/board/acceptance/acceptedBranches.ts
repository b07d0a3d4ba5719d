import { laneControlId } from "../../../common/board/lanes.js";
import type {
  AcceptedTask,
  OpenLaneFacts,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { workspaceKey } from "../../../common/verify/verifyPass.js";
import { eventPathOf } from "../../record/headRecords.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { orNull } from "../../repository/git/answers.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { unmergedBranches } from "../../repository/git/unmergedBranches.js";
import { otherHolderOf } from "../lanes/copyHolder.js";
import { isContainedWork } from "./containedWork.js";

type OpenLanes = Pick<OpenLaneFacts, "openLaneDispatches" | "openLaneVerifies">;

/**
 * Adds what only git knows of accepted work: whether the operator's branch has it, since he may have
 * merged it by hand, and whether its agent has committed again.
 */
export async function withBranches(
  accepted: readonly AcceptedTask[],
  { openLaneDispatches, openLaneVerifies }: OpenLanes,
  boardFolderPath: string,
): Promise<AcceptedTask[]> {
  const pins = new Map(
    openLaneDispatches.map(({ taskId, agentId, agent, pin }) => [
      laneControlId(taskId, agentId ?? agent),
      pin,
    ]),
  );
  const checks = new Map(
    openLaneVerifies.map((verify) => [workspaceKey(verify.workspace), verify]),
  );
  const eventPath = eventPathOf(boardFolderPath);
  const branches = new Map<string, ReturnType<typeof branchesOf>>();
  return await Promise.all(
    accepted.map(async (task) => {
      const pin = task.agent ? pins.get(laneControlId(task.taskId, task.agent)) : undefined;
      const copy = textOrAbsent(pin?.sandboxWorkspace);
      const branch = textOrAbsent(pin?.sandboxBranch);
      if (task.isMerged || copy === undefined || branch === undefined) return task;
      const repository = await repositoryOfCopy(copy);
      const asked = branches.get(repository) ?? branchesOf(repository);
      branches.set(repository, asked);
      const { unmerged, onto } = await asked;
      // Without an answer, for example from a disk that isn't connected, the work counts as not
      // merged yet.
      if (unmerged === null) return task;
      const commit = unmerged.get(branch);
      if (commit === undefined) return { ...task, isMerged: true };
      // The lane's own branch is gone if another board has taken its name for other work.
      const isGone = (await otherHolderOf(copy, boardFolderPath))?.isSuccessor === false;
      const work = { eventPath, taskId: task.taskId, copy };
      if (isGone || (onto && (await isContainedWork({ ...work, commit, onto })))) {
        return { ...task, isMerged: true };
      }
      return isChecked(commit, checks.get(workspaceKey(copy)))
        ? task
        : { ...task, hasNewCommits: true };
    }),
  );
}

async function branchesOf(repository: string) {
  const [unmerged, head] = await Promise.all([
    unmergedBranches(repository),
    headCommit(repository),
  ]);
  return { unmerged, onto: orNull(head) };
}

/** Checks of a commit that isn't on the lane's branch don't tell whether the branch has changed. */
function isChecked(commit: string, verify: RecentVerify | undefined): boolean {
  const { workspaceHead = commit, isOffBranch } = verify ?? {};
  return isOffBranch === true || workspaceHead === commit;
}
