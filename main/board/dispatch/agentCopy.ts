import type { FormerAssignee } from "../../../common/board/lanes.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { requireString } from "../../../common/lib/signalText.js";
import { laneBranch } from "../../../common/repository/copyPlaces.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import {
  assertRepositoryOutsideBoard,
  assertWorkdirOutsideBoard,
} from "../../agents/boardWorkdir.js";
import { existingFolderOf } from "../../agents/launchFolder.js";
import {
  findRegistration,
  LaneNameTakenError,
  type PreparedWorkspace,
  prepareWorkspace,
} from "../../copies/agentBridge.js";
import type { DispatchPin } from "../../copies/dispatchPin.js";
import { linkNeighbours } from "../../copies/neighbours.js";
import { noteBoardOfCopy } from "../../copies/worktreeLifecycle.js";
import { REBASE_ON } from "../../merging/mergePreview.js";
import { canonicalLockPath } from "../../record/appendLock.js";
import { laneNameOf } from "../../repository/copyPlaces.js";
import { orNull } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { commitAt } from "../../repository/git/headCommit.js";
import { knowRepository, whyNotLookedAt } from "../../repository/knownRepositories.js";
import {
  type CheckInputsAhead,
  captureConfigPin,
  noteCheckInputsAhead,
} from "../../verify/inputs/examPin.js";
import { bringEnvironmentsOfParts } from "../../verify/surroundings/pythonEnvironment.js";
import { claimCopy, otherHolderOf } from "../lanes/copyHolder.js";
import { type CopyState, stateOfCopy } from "./copyState.js";
import type { AskedDispatch } from "./dispatchRequest.js";
import { bindPin } from "./examBinding.js";
import { laneNameFor } from "./laneName.js";
import { type RevisionRepo, resolveRevisionRepo, revalidateRevisionRepo } from "./revisionRepo.js";

/** A copy that no recorded dispatch uses yet. */
export interface MadeCopy {
  /** Null when the task has no repository. */
  copy: {
    prepared: PreparedWorkspace;
    /** The exam that lies in the copy. */
    found: DispatchPin;
    state: CopyState;
  } | null;
  /** Set only when the operator asked for changes. */
  revisionRepo: RevisionRepo | undefined;
}

/** A copy with the exam by which the work will be judged. */
interface BoundCopy extends CopyState {
  /** The agents that had the task before, as far as git still has their work. */
  former: readonly FormerAssignee[];
  pin: DispatchPin;
}

/** Prevents two dispatches at the same time from creating the same copy twice. */
const copiesInWork = createKeyedQueue();

/**
 * Creates the copy or reuses the existing one. The board isn't locked meanwhile, because this can
 * take long.
 */
export async function makeAgentCopy(asked: AskedDispatch, agentId: string): Promise<MadeCopy> {
  const { boardFolderPath, taskId, mode } = asked;
  const revisionRepo =
    mode === "continue" && asked.revision !== undefined
      ? await resolveRevisionRepo(boardFolderPath, taskId, agentId)
      : undefined;
  if (revisionRepo?.kind === "refused") throw new Error(revisionRepo.message);

  const chosen = revisionRepo?.kind === "repo" ? revisionRepo.repo : asked.sandboxRepoPath;
  const agent = await findAgentRegistryEntry(boardFolderPath, agentId);
  const kind = agent?.kind ?? agentId;
  if (chosen === undefined) {
    const folder = await existingFolderOf(asked.workFolder);
    if (folder !== undefined) await assertWorkdirOutsideBoard(kind, folder, boardFolderPath);
    return { copy: null, revisionRepo };
  }
  const repository = requireString(chosen, "sandboxRepoPath");
  await assertRepositoryOutsideBoard(kind, repository, boardFolderPath);

  // He has chosen it, so git may fetch there what a copy needs.
  if ((await whyNotLookedAt(repository)) === null) await knowRepository(repository);
  const copy = await copiesInWork.run(`${agentId}::${taskId}`, async () => {
    const { prepared, found } = await copyWithExam(repository, asked, agentId);
    return { prepared, found, state: await stateOfCopy(prepared, found, asked, kind) };
  });
  return { copy, revisionRepo };
}

/** The copy with all that is put into it, and the exam that lies there then. */
async function copyWithExam(repository: string, asked: AskedDispatch, agentId: string) {
  const { prepared, checkInputs } = await prepareUnderFreeName(repository, asked, agentId);
  const { workspace, branch, repo, created, madeFrom } = prepared;
  // These differ if the repository keeps its git folder elsewhere.
  for (const folder of [repo, workspace]) await knowRepository(folder);
  if (created) {
    // Other boards choose another name from now on.
    await noteBoardOfCopy(workspace, canonicalLockPath(asked.boardFolderPath));
    await bringEnvironmentsOfParts(repo, workspace);
    await linkNeighbours(repo, workspace);
  }
  const found = await captureConfigPin(workspace, branch, { ahead: checkInputs, madeFrom });
  const madeOn = created ? orNull(await currentBranch(repo)) : null;
  return { prepared, found: madeOn === null || madeOn === "HEAD" ? found : { ...found, madeOn } };
}

/** Takes the next name when something got the name of a new lane's branch in the last moment. */
async function prepareUnderFreeName(
  repository: string,
  asked: AskedDispatch,
  agentId: string,
): Promise<{ prepared: PreparedWorkspace; checkInputs: CheckInputsAhead | null }> {
  const taken = new Set<string>();
  for (;;) {
    const { name, isNew } = await laneNameFor(repository, asked, agentId, taken);
    const checkInputs = await noteCheckInputsAhead(repository, agentId, name);
    try {
      return {
        prepared: await prepareWorkspace(repository, agentId, name, { isNew }),
        checkInputs,
      };
    } catch (error) {
      if (!(error instanceof LaneNameTakenError)) throw workspaceNotMadeRefusal(error);
      taken.add(name);
    }
  }
}

/** Git doesn't say why it can't fill a file that it could make. */
const SAYS_DISK_IS_FULL = /No space left on device|error: unable to write file /;
const DISK_IS_FULL =
  "The disk is full. Copies of merged tasks can go: “git worktree remove” takes one away.";

/** The refusal when no copy could be made. Other programs recognise it by the words in brackets. */
function workspaceNotMadeRefusal(cause: unknown): RefusalError {
  const said = errorMessageOf(cause).trim();
  const detail = SAYS_DISK_IS_FULL.test(said) ? DISK_IS_FULL : said;
  return new RefusalError("WORKSPACE_NOT_MADE", `[isolated copy not made] ${detail}`, detail, {
    cause,
  });
}

/**
 * Fixes the exam for a dispatch. Runs under the board's lock, since the record decides which exam
 * applies.
 */
export async function bindAgentCopy(
  { copy, revisionRepo }: MadeCopy,
  { boardFolderPath, taskId }: AskedDispatch,
  agentId: string,
  formerAgents: readonly FormerAssignee[],
): Promise<BoundCopy | null> {
  const round =
    revisionRepo && (await revalidateRevisionRepo(boardFolderPath, taskId, agentId, revisionRepo));
  if (round?.kind === "refused") throw new Error(round.message);
  if (copy === null) return null;
  const { prepared, found, state } = copy;
  await claimCopy(found.sandboxWorkspace, boardFolderPath, prepared);
  const exam = await bindPin(found, boardFolderPath, taskId, prepared);
  const former = await withPresentWork(formerAgents, prepared.repo, boardFolderPath);
  const { conflict, laterChecks, newFiles } = state.briefed;
  const apart = conflict?.replacedStart;
  const pin = {
    ...exam,
    // Its agent is told to merge these first.
    ...laterChecks?.exam,
    ...(apart && { reconnects: [...apart.commands, REBASE_ON] }),
    ...(former.length > 0 && { mayRead: former.flatMap(({ workspace = [] }) => workspace) }),
    ...(newFiles.length > 0 && { newFiles }),
  };
  return { ...state, former, pin };
}

/**
 * Those whose copy, or at least its branch, is still in the repository, and wasn't taken over by another
 * board. Others may have written its place into the record, so the agent gets git's words for it.
 */
async function withPresentWork(
  agents: readonly FormerAssignee[],
  repo: string,
  boardFolderPath: string,
): Promise<FormerAssignee[]> {
  const present: FormerAssignee[] = [];
  for (const former of agents) {
    const { workspace = "", ...known } = former;
    const { formerAgent, taskId, branch } = known;
    const name = laneNameOf(workspace, formerAgent, taskId);
    if (name === null || branch !== laneBranch(formerAgent, name)) continue;
    const listed = await findRegistration(repo, workspace).catch(() => undefined);
    if (!listed || listed.prunable) {
      if (orNull(await commitAt(repo, `refs/heads/${branch}`))) present.push(known);
    } else if (!(await otherHolderOf(listed.path, boardFolderPath))) {
      present.push({ ...known, workspace: listed.path });
    }
  }
  return present;
}
