import { SAVED_PREFIX } from "../../../common/boardTexts.js";
import { workspaceNotMadeMessage } from "../../../common/dispatchErrors.js";
import type { DispatchPin } from "../../../common/examPin.js";
import { requireString } from "../../../common/signalText.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import {
  assertRepositoryOutsideBoard,
  assertWorkdirOutsideBoard,
} from "../../agents/boardWorkdir.js";
import { existingFolderOf } from "../../agents/workFolder.js";
import { prepareWorkspace } from "../../verify/agentBridge.js";
import {
  type CheckInputsAhead,
  captureConfigPin,
  noteCheckInputsAhead,
} from "../../verify/examPin.js";
import type { AskedDispatch } from "./dispatchRequest.js";
import { bindPin } from "./examBinding.js";
import { type RevisionRepo, resolveRevisionRepo, revalidateRevisionRepo } from "./revisionRepo.js";

/** The repository's copy for one agent and task, with the exam that its work will be judged by. */
export interface AgentCopy {
  workspace: string;
  branch: string;
  pin: DispatchPin;
  /** What went wrong and didn't keep the copy from being made. */
  warning: string | undefined;
}

/** The slow questions about the copy, asked before the board is locked. */
export interface CopyAhead {
  /** Only for a change-request round. */
  revisionRepo: RevisionRepo | undefined;
  checkInputs: CheckInputsAhead | null;
}

export async function readCopyAhead(asked: AskedDispatch, agentId: string): Promise<CopyAhead> {
  const { boardFolderPath, taskId, mode, revision, sandboxRepoPath } = asked;
  const revisionRepo =
    mode === "continue" && revision !== undefined
      ? await resolveRevisionRepo(boardFolderPath, taskId, agentId)
      : undefined;
  const repository =
    revisionRepo?.kind === "repo"
      ? revisionRepo.repo
      : typeof sandboxRepoPath === "string" && sandboxRepoPath.trim();
  return {
    revisionRepo,
    checkInputs: repository ? await noteCheckInputsAhead(repository, agentId, taskId) : null,
  };
}

/** Makes the copy, or takes the one that is there. null: the task was given no repository. */
export async function prepareAgentCopy(
  asked: AskedDispatch,
  agentId: string,
  { revisionRepo, checkInputs }: CopyAhead,
): Promise<AgentCopy | null> {
  const { boardFolderPath, taskId } = asked;
  const round =
    revisionRepo && (await revalidateRevisionRepo(boardFolderPath, taskId, agentId, revisionRepo));
  if (round?.kind === "refused") throw new Error(round.message);

  const chosen = round?.kind === "repo" ? round.repo : asked.sandboxRepoPath;
  const agent = await findAgentRegistryEntry(boardFolderPath, agentId);
  const kind = agent?.kind ?? agentId;
  if (chosen === undefined) {
    const folder = await existingFolderOf(asked.workFolder);
    if (folder !== undefined) await assertWorkdirOutsideBoard(kind, folder, boardFolderPath);
    return null;
  }
  const repository = requireString(chosen, "sandboxRepoPath");
  await assertRepositoryOutsideBoard(kind, repository, boardFolderPath);

  const prepared = await prepareWorkspace(repository, agentId, taskId).catch((error: Error) => {
    throw new Error(workspaceNotMadeMessage(error.message), { cause: error });
  });
  const { workspace, branch } = prepared;
  const found = await captureConfigPin(workspace, branch, { ahead: checkInputs });
  const pin = await bindPin(found, boardFolderPath, taskId, prepared);
  const warning =
    prepared.hookFailure &&
    `${SAVED_PREFIX}a hook of the repository failed when the isolated copy was made, so what it sets up may be missing there: ${prepared.hookFailure}`;
  return { workspace, branch, pin, warning };
}
