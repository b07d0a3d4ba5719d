import type { FormerAssignee } from "../../../common/board/lanes.js";
import { SAVED_PREFIX } from "../../../common/board/recognisedTexts.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { isSecretFileName } from "../../../common/lib/secretFileNames.js";
import { requireString } from "../../../common/lib/signalText.js";
import { isPlainInShell, laneBranch } from "../../../common/repository/copyPlaces.js";
import { INNER_REPOSITORY_ADVICE } from "../../../common/repository/makeRepositoryNotices.js";
import {
  commandInWords,
  quotedForShell,
  remedyOf,
  type ToldCommand,
} from "../../../common/repository/toldCommand.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import {
  assertRepositoryOutsideBoard,
  assertWorkdirOutsideBoard,
} from "../../agents/boardWorkdir.js";
import { runConsentStore } from "../../agents/launchConsent.js";
import { existingFolderOf } from "../../agents/launchFolder.js";
import { settingsOf } from "../../agents/repositorySettings.js";
import {
  findRegistration,
  LaneNameTakenError,
  type PreparedWorkspace,
  prepareWorkspace,
} from "../../copies/agentBridge.js";
import {
  commitOfEdits,
  editedFiles,
  filesWithConflicts,
  WITHOUT_LINE_ENDS,
} from "../../copies/copyContent.js";
import type { DispatchPin } from "../../copies/dispatchPin.js";
import { emptyFolders } from "../../copies/emptySubmodules.js";
import { linkNeighbours } from "../../copies/neighbours.js";
import { filesForAgents, newFilesIn } from "../../copies/newFiles.js";
import { noteBoardOfCopy } from "../../copies/worktreeLifecycle.js";
import { conflictOfCopy, REBASE_ON } from "../../merging/mergePreview.js";
import { canonicalLockPath } from "../../record/appendLock.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf } from "../../record/headRecords.js";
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
import { laterChecksOf } from "../../verify/inputs/laterChecks.js";
import { fetchSubmodules, isNamed } from "../../verify/missing/missingTools.js";
import { missingPackagesOf } from "../../verify/missing/packageInstall.js";
import { bringEnvironmentsOfParts } from "../../verify/surroundings/pythonEnvironment.js";
import { laneOriginIn } from "../acceptance/pinnedDispatch.js";
import { claimCopy, otherHolderOf } from "../lanes/copyHolder.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { readPacketOfTask } from "../packets/packetRequest.js";
import type { BriefedCopy } from "./brief.js";
import type { AskedDispatch } from "./dispatchRequest.js";
import { bindPin } from "./examBinding.js";
import { laneNameFor } from "./laneName.js";
import { type RevisionRepo, resolveRevisionRepo, revalidateRevisionRepo } from "./revisionRepo.js";

/** A copy that no recorded dispatch uses yet. */
export interface MadeCopy {
  /** The copy with its current exam. Null when the task has no repository. */
  copy: {
    prepared: PreparedWorkspace;
    found: DispatchPin;
    briefed: BriefedCopy;
    /** The command for the packages that the copy lacks and its agent can't install. */
    operatorsInstall: ToldCommand | null;
    /** Folders whose files git can't bring into the copy. */
    inner: readonly string[];
  } | null;
  /** Set only when the operator asked for changes. */
  revisionRepo: RevisionRepo | undefined;
}

/** A copy with the exam by which the work will be judged. */
interface BoundCopy {
  briefed: BriefedCopy;
  /** The agents that had the task before, as far as git still has their work. */
  former: readonly FormerAssignee[];
  pin: DispatchPin;
  /** A problem that didn't prevent the copy. */
  warning: string | undefined;
  /** Commands that the warning tells the operator to run, if they work from any folder. */
  remedy: string;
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
  return await copiesInWork.run(`${agentId}::${taskId}`, async () => {
    const { prepared, checkInputs } = await prepareUnderFreeName(repository, asked, agentId);
    const { workspace, branch, repo, created, madeFrom } = prepared;
    // These differ if the repository keeps its git folder elsewhere.
    for (const folder of [repo, workspace]) await knowRepository(folder);
    if (created) {
      // Other boards choose another name from now on.
      await noteBoardOfCopy(workspace, canonicalLockPath(boardFolderPath));
      await bringEnvironmentsOfParts(repo, workspace);
      await linkNeighbours(repo, workspace);
    }
    const exam = await captureConfigPin(workspace, branch, { ahead: checkInputs, madeFrom });
    const madeOn = created ? orNull(await currentBranch(repo)) : null;
    const found = madeOn === null || madeOn === "HEAD" ? exam : { ...exam, madeOn };
    const { sandboxHeadCommit: commit } = found;
    const [conflict, laterChecks] =
      created || commit === null
        ? [null, null]
        : [
            await conflictOfCopy({
              folder: workspace,
              commit,
              origin: await recordedOrigin(asked, workspace),
            }),
            await laterChecksOf(prepared, commit).catch(() => null),
          ];
    const packages = await missingPackagesOf(workspace);
    // Codex has no network, and Claude Code runs nothing of a repository that the operator doesn't
    // trust. He is asked only before the first run there.
    const settings =
      kind === "claude" && packages
        ? await settingsOf({ copy: workspace }, runConsentStore()).catch(() => null)
        : null;
    const canInstall = kind !== "codex" && settings?.answer !== "declined";
    const { submodules: emptySubmodules, inner } = await emptyFolders(workspace, repo);
    const newFiles = await newFilesIn(repo);
    const briefed: BriefedCopy = {
      ...{ workspace, branch, repo, conflict, laterChecks, emptySubmodules },
      hasPathRules: found.policyConfig.present,
      hasChecks: found.verifyConfig.present || laterChecks !== null,
      install: canInstall && packages ? packages.command : null,
      edits: created
        ? await editsBeside(repo, asked, newFiles, found.madeOn).catch(() => null)
        : null,
      newFiles: await filesForAgents(repo, newFiles),
    };
    const operatorsInstall = !canInstall && packages ? packages.told : null;
    return { copy: { prepared, found, briefed, operatorsInstall, inner }, revisionRepo };
  });
}

/** What the operator has edited, but not committed, while a copy is made, and new files for the task. */
async function editsBeside(
  repo: string,
  { filePath, taskId }: AskedDispatch,
  newFiles: readonly string[],
  branch?: string,
): Promise<BriefedCopy["edits"]> {
  const edited = await editedFiles(repo, WITHOUT_LINE_ENDS);
  const task = await readPacketOfTask(filePath, taskId);
  const isMeant = (name: string) => task.includes(name) && isNamed(name, repo, task);
  const made = newFiles.filter(
    (name) =>
      /\.\w+$/.test(name) && isMeant(name) && !isSecretFileName(name) && quotedForShell(name),
  );
  const files = [...edited, ...made];
  if (files.length === 0) return null;
  // The checks and rules of the task are fixed by now, and nobody wants a conflict as it stands.
  const canFollow =
    branch !== undefined &&
    isPlainInShell(branch) &&
    !files.some((name) => name.startsWith(".corvane/")) &&
    (await filesWithConflicts(repo)).length === 0;
  return canFollow
    ? { files, into: branch, commit: await commitOfEdits(repo, edited, made) }
    : { files };
}

function editsText({ files, into, commit }: NonNullable<BriefedCopy["edits"]>): string {
  const help = commit ? `run “${commit.replace("\n", "” and “")}” first` : "commit them first";
  return `The isolated copy lacks your uncommitted changes in ${namesInWords(files)}. If the task needs them, ${into ? help : "commit them and make a new task"}.`;
}

async function recordedOrigin({ boardFolderPath, taskId }: AskedDispatch, copy: string) {
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath)).catch(() => undefined);
  return laneOriginIn(walk?.chained ?? [], taskId, copy);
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
  const { prepared, found, briefed, operatorsInstall, inner } = copy;
  const { conflict, laterChecks, emptySubmodules, edits, newFiles } = briefed;
  const { workspace, hookFailure } = prepared;
  await claimCopy(found.sandboxWorkspace, boardFolderPath, prepared);
  const exam = await bindPin(found, boardFolderPath, taskId, prepared);
  const former = await withPresentWork(formerAgents, prepared.repo, boardFolderPath);
  const apart = conflict?.replacedStart;
  const pin = {
    ...{ ...exam, ...laterChecks?.exam },
    ...(apart && { reconnects: [...apart.commands, REBASE_ON] }),
    ...(former.length > 0 && { mayRead: former.flatMap(({ workspace = [] }) => workspace) }),
    ...(newFiles.length > 0 && { newFiles }),
  };
  const submodules = emptySubmodules.length > 0 ? fetchSubmodules(workspace) : null;
  const { warning } = withLandedWarning(
    {},
    // These come first, since the page offers the others' commands at the end.
    inner.length > 0
      ? `The isolated copy lacks the files of ${namesInWords(inner)}, since git saves none of a folder that is a repository of its own. ${INNER_REPOSITORY_ADVICE}`
      : null,
    edits && editsText(edits),
    hookFailure &&
      `${SAVED_PREFIX}a hook of the repository failed when the isolated copy was made, so what it sets up may be missing there: ${hookFailure}`,
    submodules &&
      `${SAVED_PREFIX}the isolated copy lacks the files of ${namesInWords(emptySubmodules)}. Run ${commandInWords(submodules)} before its checks.`,
    operatorsInstall &&
      `${SAVED_PREFIX}the isolated copy lacks packages of the project, and its agent can't install them. Run ${commandInWords(operatorsInstall)} first, so that the tests can run.`,
  );
  const remedy = [submodules, operatorsInstall].flatMap((command) => remedyOf(command) ?? []);
  return { briefed, former, pin, warning, remedy: remedy.join("\n") || (edits?.commit ?? "") };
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
