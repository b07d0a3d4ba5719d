import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type {
  AcceptedFate,
  AcceptedTask,
  AllTimeFacts,
  OpenLaneFacts,
} from "../../../common/board/opsSnapshot.js";
import { addTo } from "../../../common/lib/groups.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { repositoryBesideCopy } from "../../../common/repository/copyPlaces.js";
import { workspaceKey } from "../../../common/verify/verifyPass.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { mergedCommits } from "../../repository/git/mergedCommits.js";
import { isKnownPlace } from "../../repository/knownRepositories.js";
import { createLimiter } from "../../repository/lookupLimiter.js";
import { isBranchOfOther, otherHolderOf } from "../lanes/copyHolder.js";
import { type AcceptedLane, type BranchesNow, lookForWork } from "./handMerge.js";

type OpenLanes = Pick<OpenLaneFacts, "openLaneDispatches" | "openLaneVerifies">;
type Accepts = Pick<AllTimeFacts, "acceptedTasks" | "outdatedAccepts">;

/** A board, with its validated record. */
interface Board {
  boardFolderPath: string;
  records: readonly BoardEventRecord[];
}

interface Answer extends Accepts {
  /** A later look may tell more. */
  looksForMerges?: true;
}

/**
 * Adds to accepts what only git knows: whether the operator has merged the work by hand, and whether
 * its agent has committed again. What is merged according to the record or to this profile's notes
 * stays so, and git isn't asked about it.
 */
export async function withBranches(
  { acceptedTasks, outdatedAccepts }: Accepts,
  openLanes: OpenLanes,
  board: Board,
): Promise<Answer> {
  const open = acceptedTasks.filter(({ fate }) => fate.kind !== "merged");
  const ended = outdatedAccepts.filter(({ endedAt }) => endedAt !== undefined);
  // Among many, the newest may still wait for the operator.
  const newestFirst = [...open, ...ended].sort((a, b) => b.chainPosition - a.chainPosition);
  const lanes = await lanesOf(newestFirst, openLanes, board);
  const byBranch = new Map<string, AcceptedLane[]>();
  for (const lane of lanes) {
    addTo(byBranch, JSON.stringify([lane.repository, lane.task.into]), lane);
  }
  const isFirst = !openedBoards.has(board.boardFolderPath);
  openedBoards.add(board.boardFolderPath);
  const answers = await Promise.all(
    Array.from(byBranch.values(), (itsLanes) => lookAtBranch(itsLanes, isFirst)),
  );
  const told = new Map(answers.flat().map((answer) => [answer.task, answer]));
  const asFound = (task: AcceptedTask) => ({ ...task, fate: told.get(task)?.fate ?? task.fate });
  // The operator has merged the newer work too.
  const isOver = (task: AcceptedTask) => ["merged", "lookedFor"].includes(asFound(task).fate.kind);
  return {
    acceptedTasks: [...acceptedTasks, ...outdatedAccepts.filter(isOver)].map(asFound),
    outdatedAccepts: outdatedAccepts.filter((task) => !isOver(task)),
    ...(answers.flat().some(({ isLooking }) => isLooking) && { looksForMerges: true }),
  };
}

async function lanesOf(
  accepts: readonly AcceptedTask[],
  { openLaneDispatches, openLaneVerifies }: OpenLanes,
  { boardFolderPath, records }: Board,
): Promise<AcceptedLane[]> {
  if (accepts.length === 0) return [];
  const pins = new Map(
    // The newest comes first. An accept of an earlier version can name no agent.
    openLaneDispatches
      .filter(({ pin }) => pin !== undefined)
      .toReversed()
      .flatMap(({ taskId, agentId, agent, pin }) => [
        [taskId, pin],
        [laneControlId(taskId, agentId ?? agent), pin],
      ]),
  );
  const checks = new Map(
    openLaneVerifies.map((verify) => [workspaceKey(verify.workspace), verify]),
  );
  const lanes = accepts.map(async (task): Promise<AcceptedLane | []> => {
    const { taskId, agent, chainPosition, endedAt = chainPosition } = task;
    const pin = pins.get(agent ? laneControlId(taskId, agent) : taskId);
    const copy = textOrAbsent(pin?.sandboxWorkspace);
    const branch = textOrAbsent(pin?.sandboxBranch);
    const noteId = records[endedAt - 1]?.chainHash;
    if (copy === undefined || branch === undefined || noteId === undefined) return [];
    const repository = await repositoryOfCopy(copy);
    const verify = checks.get(workspaceKey(copy));
    const lane = { task, boardFolderPath, records, noteId, copy, branch, verify };
    if (repository === null) {
      const place = repositoryBesideCopy(copy) ?? copy;
      return { ...lane, isOthers: false, repository: place, isAway: true };
    }
    const other = await otherHolderOf(copy, boardFolderPath, records);
    const isOthers =
      other?.isSuccessor === false ||
      // Without its repository, git can't tell anything about the work.
      (await isBranchOfOther({ repository, branch, copy }, boardFolderPath, records).catch(
        () => false,
      ));
    return { ...lane, isOthers, repository };
  });
  return (await Promise.all(lanes)).flat();
}

interface Told {
  task: AcceptedTask;
  fate: AcceptedFate;
  isLooking?: boolean;
}

/** All lanes have one repository and one branch of the operator's. */
async function lookAtBranch(lanes: readonly AcceptedLane[], isFirst: boolean): Promise<Told[]> {
  const [first] = lanes;
  if (!first) return [];
  const { repository } = first;
  // Newer work that ended an accept waits for the operator, until git shows that he has merged it.
  const allAre = (kind: "waits" | "nothingLeft" | "repositoryAway"): Told[] =>
    lanes.map(({ task }) => ({ task, fate: { kind: task.endedAt ? "waits" : kind } }));
  if (first.isAway) {
    // On another computer or profile, nothing but the board may be left of finished tasks.
    return allAre((await isKnownPlace(repository)) ? "repositoryAway" : "nothingLeft");
  }
  const revisions = lanes.flatMap((lane) => [lane.task.commit ?? [], refOf(lane) ?? []].flat());
  const answer = await mergedCommits(repository, first.task.into, revisions);
  if (!answer.ok) {
    // Where git only fails, the work goes on waiting for its merge.
    return allAre(answer.notLookedAt === undefined ? "waits" : "nothingLeft");
  }
  const { commits, ...operators } = answer.value;
  return lanes.map((lane) => {
    const work = commits.get(lane.task.commit ?? "") ?? null;
    const tip = commits.get(refOf(lane) ?? "") ?? null;
    return { task: lane.task, ...lookAtLane(lane, { ...operators, work, tip }, isFirst) };
  });
}

/** The lane's branch, by its full name. Null if it is another board's now. */
function refOf({ branch, isOthers }: AcceptedLane): string | null {
  return isOthers ? null : `refs/heads/${branch}`;
}

interface Look {
  /** What the answer depends on. Null if git has failed. */
  basis: string | null;
  /** What git told last. Null before its first answer. */
  fate: AcceptedFate | null;
  isLooking: boolean;
}

/** By the record that a merge is noted for. */
const looks = new Map<string, Look>();
/** The boards that were read since the start. */
const openedBoards = new Set<string>();
/** For each accept git takes some twenty steps, so this mustn't hold up the board. */
const questions = createLimiter(4, { maxQueue: Number.POSITIVE_INFINITY });

/** Answers with what is known, and looks again only if a branch has moved since. */
function lookAtLane(lane: AcceptedLane, now: BranchesNow, isFirst: boolean): Omit<Told, "task"> {
  const { task, noteId } = lane;
  if (isWaiting(task, now)) return { fate: { kind: "waits" } };
  const basis = [now.onto, now.isCheckedOut, now.work?.commit, now.tip?.commit].join();
  const known = looks.get(noteId);
  if (known?.basis === basis) {
    return { fate: known.fate ?? notKnown(task, now), isLooking: known.isLooking };
  }
  const look: Look = {
    basis,
    // What was accepted since the start wasn't merged long ago.
    fate: known?.fate ?? (isFirst ? null : firstGuess(task, now)),
    // Where git has failed, nobody waits for its next answer.
    isLooking: known?.basis !== null,
  };
  looks.set(noteId, look);
  void lookAgain(lane, now, look);
  return { fate: look.fate ?? notKnown(task, now), isLooking: look.isLooking };
}

async function lookAgain(lane: AcceptedLane, now: BranchesNow, look: Look): Promise<void> {
  try {
    await questions.run(async () => {
      // If a branch has moved again meanwhile, only the newer look matters.
      if (looks.get(lane.noteId) === look) look.fate = await lookForWork(lane, now);
    }, Number.POSITIVE_INFINITY);
  } catch {
    look.fate ??= firstGuess(lane.task, now);
    // The next read of the board asks again.
    look.basis = null;
  }
  look.isLooking = false;
}

/** No branch has moved since the work was checked. */
function isWaiting({ endedAt, bringsNothing, ...task }: AcceptedTask, now: BranchesNow): boolean {
  const isAsChecked = task.onto === now.onto && task.commit === now.tip?.commit;
  return !endedAt && !bringsNothing && task.commit !== undefined && isAsChecked;
}

function firstGuess({ bringsNothing, commit }: AcceptedTask, { tip }: BranchesNow): AcceptedFate {
  if (tip && !tip.isMerged && tip.commit !== (commit ?? tip.commit)) return { kind: "newCommits" };
  return { kind: bringsNothing ? "uncommitted" : "waits" };
}

/** Newer work than was accepted waits for the operator's verdict, unless his branch has it. */
function notKnown({ endedAt, commit }: AcceptedTask, { tip }: BranchesNow): AcceptedFate {
  const isMerged = tip?.isMerged && tip.commit !== commit;
  return { kind: endedAt === undefined || isMerged ? "lookedFor" : "waits" };
}
