import { laneControlId } from "../../../common/board/lanes.js";
import type {
  AcceptedTask,
  OpenLaneFacts,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { addTo } from "../../../common/lib/groups.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { workspaceKey } from "../../../common/verify/verifyPass.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { orNull } from "../../repository/git/answers.js";
import { objectIds } from "../../repository/git/objectIds.js";

type OpenLanes = Pick<OpenLaneFacts, "openLaneDispatches" | "openLaneVerifies">;

interface CheckedLane {
  verify: RecentVerify;
  /** The full name of the lane's branch. */
  branch: string;
  repository: string;
}

/**
 * The checks of open lanes, with what only git knows: whether the agent has committed since they
 * ran, and whether work that lay on another branch was moved to the lane's. An accept depends on
 * both. For accepted work, its commit decides instead: the operator can accept one that no check saw.
 */
export async function withNewCommits(
  { openLaneDispatches, openLaneVerifies }: OpenLanes,
  accepted: readonly AcceptedTask[],
): Promise<RecentVerify[]> {
  const works = new Map(
    accepted.flatMap((task) => (task.byChecks ? [] : [[task.taskId, task] as const])),
  );
  const places = new Map(
    openLaneDispatches.flatMap(({ taskId, agentId, agent, pin }) => {
      const copy = textOrAbsent(pin?.sandboxWorkspace);
      const branch = textOrAbsent(pin?.sandboxBranch);
      if (!copy || !branch) return [];
      const laneId = laneControlId(taskId, agentId ?? agent);
      return [[workspaceKey(copy), { laneId, branch: `refs/heads/${branch}` }] as const];
    }),
  );
  const lanes = openLaneVerifies.map(async (verify): Promise<CheckedLane | []> => {
    const { taskId, workspace } = verify;
    const { branch } = places.get(workspaceKey(workspace)) ?? {};
    if (branch === undefined || works.has(taskId)) return [];
    // Without the copy, the record alone decides.
    if (!(await pathPresent(workspace))) return [];
    return { verify, branch, repository: (await repositoryOfCopy(workspace)) ?? workspace };
  });
  const byRepository = new Map<string, CheckedLane[]>();
  for (const lane of (await Promise.all(lanes)).flat()) addTo(byRepository, lane.repository, lane);
  const found = await Promise.all(
    Array.from(byRepository, async ([repository, its]) => {
      const asked = its.map(({ branch }) => `${branch}^{commit}`);
      const tips = orNull(await objectIds(repository, asked, { timeLimitMs: 5000 })) ?? [];
      return its.map(({ verify }, at) => [verify, comparedWithBranch(verify, tips[at])] as const);
    }),
  );
  const known = new Map(found.flat());
  return openLaneVerifies.map((verify) => {
    const work = works.get(verify.taskId);
    const { laneId } = places.get(workspaceKey(verify.workspace)) ?? {};
    const isOfWork = work && laneControlId(work.taskId, work.agent ?? "") === laneId;
    return isOfWork ? comparedWithAccept(verify, work) : (known.get(verify) ?? verify);
  });
}

function comparedWithAccept(verify: RecentVerify, { commit, fate }: AcceptedTask): RecentVerify {
  const isOther = commit !== undefined && commit !== verify.workspaceHead;
  const isToMerge = isOther && fate.kind !== "merged";
  return isToMerge && !verify.isOffBranch ? { ...verify, hasNewCommits: true } : verify;
}

/** `tip` is the last commit of the lane's branch, if git could tell. */
function comparedWithBranch(verify: RecentVerify, tip: string | null | undefined): RecentVerify {
  if (!tip) return verify;
  const { isOffBranch, ...checks } = verify;
  if (tip === verify.workspaceHead) return checks;
  // Commits on another branch say nothing about this one.
  return isOffBranch ? verify : { ...checks, hasNewCommits: true };
}
