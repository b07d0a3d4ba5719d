import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type {
  AcceptedTask,
  OpenLaneFacts,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { addTo } from "../../../common/lib/groups.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { workspaceKey } from "../../../common/verify/verifyPass.js";
import { readContentBeyond } from "../../copies/copyContent.js";
import type { CopyAtCommit } from "../../copies/copyView.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { type FoundCommit, mergedCommits } from "../../repository/git/mergedCommits.js";
import { isBranchOfOther, otherHolderOf } from "../lanes/copyHolder.js";
import { answeredSoon, isContainedWork } from "./containedWork.js";
import { laneOriginIn } from "./pinnedDispatch.js";

type OpenLanes = Pick<OpenLaneFacts, "openLaneDispatches" | "openLaneVerifies">;

/** A board, with its validated record. */
interface Board {
  boardFolderPath: string;
  records: readonly BoardEventRecord[];
}

/** Accepted work that isn't merged according to the record, and where it lies. */
interface AcceptedLane {
  task: AcceptedTask;
  copy: string;
  /** The full name of the lane's branch. Null if it is another board's now. */
  branch: string | null;
  repository: string;
  /** The newest checks of the copy. */
  verify: RecentVerify | undefined;
}

/**
 * Adds what only git knows of accepted work: whether the operator's branch has the commit that he
 * accepted, and whether its agent has committed again. A merge on the record stands. Where git
 * can't tell, for example because a disk isn't connected, nothing is added.
 */
export async function withBranches(
  accepted: readonly AcceptedTask[],
  openLanes: OpenLanes,
  board: Board,
): Promise<AcceptedTask[]> {
  const lanes = await lanesOf(accepted, openLanes, board);
  const byRepository = new Map<string, AcceptedLane[]>();
  for (const lane of lanes) addTo(byRepository, lane.repository, lane);
  const found = await Promise.all(
    Array.from(byRepository, async ([repository, itsLanes]) => {
      const revisions = itsLanes.flatMap(({ task, branch }) => [task.commit ?? [], branch ?? []]);
      const answer = await mergedCommits(repository, revisions.flat());
      if (answer === null) return [];
      const { head, commits } = answer;
      const look = async (lane: AcceptedLane): Promise<[AcceptedTask, AcceptedTask]> => {
        const tip = lane.branch === null ? null : (commits.get(lane.branch) ?? null);
        const work = lane.task.commit === undefined ? tip : commits.get(lane.task.commit);
        return [lane.task, await judged(lane, work ?? null, tip, { head, board })];
      };
      return await Promise.all(itsLanes.map(look));
    }),
  );
  const told = new Map(found.flat());
  return accepted.map((task) => told.get(task) ?? task);
}

async function lanesOf(
  accepted: readonly AcceptedTask[],
  { openLaneDispatches, openLaneVerifies }: OpenLanes,
  { boardFolderPath, records }: Board,
): Promise<AcceptedLane[]> {
  const pins = new Map(
    openLaneDispatches.map(({ taskId, agentId, agent, pin }) => [
      laneControlId(taskId, agentId ?? agent),
      pin,
    ]),
  );
  const checks = new Map(
    openLaneVerifies.map((verify) => [workspaceKey(verify.workspace), verify]),
  );
  const lanes = accepted.map(async (task): Promise<AcceptedLane | []> => {
    const pin = task.agent ? pins.get(laneControlId(task.taskId, task.agent)) : undefined;
    const copy = textOrAbsent(pin?.sandboxWorkspace);
    const branch = textOrAbsent(pin?.sandboxBranch);
    if (task.isMerged || copy === undefined || branch === undefined) return [];
    const repository = await repositoryOfCopy(copy);
    const other = await otherHolderOf(copy, boardFolderPath, records);
    const isOthers =
      other?.isSuccessor === false ||
      // Without its repository, git can't tell anything about the work.
      (await isBranchOfOther({ repository, branch, copy }, boardFolderPath, records).catch(
        () => false,
      ));
    const own = isOthers ? null : `refs/heads/${branch}`;
    return { task, copy, branch: own, repository, verify: checks.get(workspaceKey(copy)) };
  });
  return (await Promise.all(lanes)).flat();
}

/**
 * `work` is the accepted commit, and `tip` the last one of the lane's branch. They are null if git
 * doesn't have them any more.
 */
async function judged(
  { task, copy, repository, verify }: AcceptedLane,
  work: FoundCommit | null,
  tip: FoundCommit | null,
  { head, board }: { head: string; board: Board },
): Promise<AcceptedTask> {
  const origin = laneOriginIn(board.records, task.taskId, copy);
  const isInHis = async (found: FoundCommit | null) =>
    found !== null &&
    (found.isMerged ||
      (await isSquashed({ commit: found.commit, origin }, copy, repository, head)));
  if (tip !== null && !(await isInHis(tip))) {
    return isChecked(task, tip.commit, verify) ? task : { ...task, hasNewCommits: true };
  }
  if (!(await isInHis(work))) return { ...task, commit: work?.commit, missing: "lost" };
  // Work that was never committed can't be in any branch. Older records don't say whether it was.
  const isWhole =
    task.leavesReport ??
    task.isCommitted ??
    (!work || work.commit !== origin?.commit || !(await isChanged(work.commit, copy, origin)));
  return { ...task, ...(isWhole ? { isMerged: true } : { missing: "uncommitted" }) };
}

/**
 * Whether a copy holds something to commit. It is asked once, because nobody works there any more.
 * Until git has answered, finished tasks of before stay finished.
 */
async function isChanged(
  commit: string,
  copy: string,
  origin: CopyAtCommit["origin"],
): Promise<boolean> {
  if (!(await pathPresent(copy))) return false;
  const work = { folder: copy, commit, origin };
  const ask = async () => (await readContentBeyond(work)).length > 0;
  return await answeredSoon(`changed ${copy}`, commit, ask);
}

async function isSquashed(
  work: Pick<CopyAtCommit, "commit" | "origin">,
  copy: string,
  repository: string,
  onto: string,
): Promise<boolean> {
  const place = (await pathPresent(copy))
    ? { folder: copy }
    : { folder: repository, isOperators: true as const };
  return await isContainedWork({ ...work, ...place, onto });
}

/** Checks of a commit that isn't on the lane's branch don't tell whether the branch has changed. */
function isChecked(
  { commit: accepted }: AcceptedTask,
  tip: string,
  { workspaceHead, isOffBranch }: Partial<RecentVerify> = {},
): boolean {
  return isOffBranch === true || tip === (accepted ?? workspaceHead ?? tip);
}
