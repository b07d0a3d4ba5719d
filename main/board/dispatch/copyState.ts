import { SAVED_PREFIX } from "../../../common/board/recognisedTexts.js";
import { isSecretFileName } from "../../../common/lib/secretFileNames.js";
import { isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { INNER_REPOSITORY_ADVICE } from "../../../common/repository/makeRepositoryNotices.js";
import {
  commandInWords,
  quotedForShell,
  remedyOf,
  type ToldCommand,
} from "../../../common/repository/toldCommand.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { runConsentStore } from "../../agents/launchConsent.js";
import { settingsOf } from "../../agents/repositorySettings.js";
import type { PreparedWorkspace } from "../../copies/agentBridge.js";
import {
  commitOfEdits,
  editedFiles,
  filesWithConflicts,
  WITHOUT_LINE_ENDS,
} from "../../copies/copyContent.js";
import type { CopyAtCommit } from "../../copies/copyView.js";
import type { DispatchPin } from "../../copies/dispatchPin.js";
import { emptyFolders } from "../../copies/emptySubmodules.js";
import { filesForAgents, newFilesIn } from "../../copies/newFiles.js";
import { conflictOfCopy } from "../../merging/mergePreview.js";
import { joinWarnings } from "../../record/durableWrites.js";
import { eventPathOf } from "../../record/headRecords.js";
import { laterChecksOf } from "../../verify/inputs/laterChecks.js";
import { fetchSubmodules, isNamed } from "../../verify/missing/missingTools.js";
import { missingPackagesOf } from "../../verify/missing/packageInstall.js";
import { laneOriginIn } from "../acceptance/pinnedDispatch.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { readPacketOfTask } from "../packets/packetRequest.js";
import type { BriefedCopy, OwnEdits } from "./brief.js";
import type { AskedDispatch } from "./dispatchRequest.js";

/** What a copy lacks, as its agent and the operator are told. */
export interface CopyState {
  /** For the agent. */
  briefed: BriefedCopy;
  /** For the operator: problems that didn't prevent the copy. */
  warning: string | undefined;
  /** Commands that the warning tells him to run, if they work from any folder. */
  remedy: string;
}

/** `found` is the exam that lies in the copy. */
export async function stateOfCopy(
  prepared: PreparedWorkspace,
  found: DispatchPin,
  asked: AskedDispatch,
  agentKind: string,
): Promise<CopyState> {
  const { workspace, branch, repo, created, hookFailure } = prepared;
  const work = await earlierWork(prepared, found, asked);
  const conflict = work && (await conflictOfCopy(work));
  const laterChecks = work && (await laterChecksOf(prepared, work.commit).catch(() => null));
  const packages = await missingPackagesOf(workspace);
  const canInstall = packages !== null && (await canInstallIn(workspace, agentKind));
  const { submodules, inner } = await emptyFolders(workspace, repo);
  const newFiles = await newFilesIn(repo);
  const briefed: BriefedCopy = {
    ...{ workspace, branch, repo, conflict, laterChecks },
    emptySubmodules: submodules,
    hasPathRules: found.policyConfig.present,
    hasChecks: found.verifyConfig.present || laterChecks !== null,
    install: canInstall ? packages.command : null,
    edits: created
      ? await editsBeside(repo, asked, newFiles, found.madeOn).catch(() => null)
      : null,
    newFiles: await filesForAgents(repo, newFiles),
  };
  const operatorsInstall = !canInstall && packages ? packages.told : null;
  return { briefed, ...toldToOperator(briefed, inner, hookFailure, operatorsInstall) };
}

/**
 * A copy as its agent left it, also if it was removed and made again from its branch. Null if the branch
 * is new, or git couldn't name its commit.
 */
async function earlierWork(
  { workspace, madeFrom }: PreparedWorkspace,
  { sandboxHeadCommit: commit }: DispatchPin,
  { boardFolderPath, taskId }: AskedDispatch,
): Promise<CopyAtCommit | null> {
  if (madeFrom !== undefined || commit === null) return null;
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath)).catch(() => undefined);
  const origin = laneOriginIn(walk?.chained ?? [], taskId, workspace);
  return { folder: workspace, commit, origin };
}

/**
 * Codex has no network, and Claude Code runs nothing of a repository that the operator doesn't trust. He
 * is asked only before the first run there.
 */
async function canInstallIn(copy: string, agentKind: string): Promise<boolean> {
  if (agentKind !== "claude") return agentKind !== "codex";
  const settings = await settingsOf({ copy }, runConsentStore()).catch(() => null);
  return settings?.answer !== "declined";
}

/** What the operator has edited, but not committed, while a copy is made, and new files for the task. */
async function editsBeside(
  repo: string,
  { filePath, taskId }: AskedDispatch,
  newFiles: readonly string[],
  branch?: string,
): Promise<OwnEdits | null> {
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

function toldToOperator(
  { workspace, emptySubmodules, edits }: BriefedCopy,
  inner: readonly string[],
  hookFailure: string | undefined,
  operatorsInstall: ToldCommand | null,
): Pick<CopyState, "warning" | "remedy"> {
  const submodules = emptySubmodules.length > 0 ? fetchSubmodules(workspace) : null;
  const warning = joinWarnings(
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
  const commands = [submodules, operatorsInstall].flatMap((command) => remedyOf(command) ?? []);
  return { warning, remedy: commands.join("\n") || (edits?.commit ?? "") };
}

function editsText({ files, into, commit }: OwnEdits): string {
  const help = commit ? `run “${commit.replace("\n", "” and “")}” first` : "commit them first";
  return `The isolated copy lacks your uncommitted changes in ${namesInWords(files)}. If the task needs them, ${into ? help : "commit them and make a new task"}.`;
}
