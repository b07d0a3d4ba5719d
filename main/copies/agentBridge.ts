import { lstat, mkdir, stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isPlainInShell, laneBranch } from "../../common/repository/copyPlaces.js";
import { isMissing, whyNotWritten } from "../platform/heldFiles.js";
import { normalizedPath, realPathOfExistingPart } from "../platform/paths.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { assertCopyIsClosed } from "../repository/copiesAccess.js";
import { copyFolder } from "../repository/copyPlaces.js";
import { orNull, required } from "../repository/git/answers.js";
import { linkedWorktrees } from "../repository/git/folders.js";
import { commitAt } from "../repository/git/headCommit.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { makeBranch } from "../repository/git/newBranch.js";
import { type GitOptions, runGit, tryGit } from "../repository/git/runner.js";
import { workTreeOf } from "../repository/git/topFolder.js";
import { requireReadableCommit } from "../repository/git/trueObjects.js";
import { workTreeElsewhere } from "../repository/git/workTreeSetting.js";
import { readWorktrees, type WorktreeRegistration } from "../repository/git/worktrees.js";
import { assertExamIsCheckedOut } from "./examFiles.js";
import { lookAtGitFolder, requirePlainHeads } from "./gitFolderLook.js";
import { markWorktreeOwned, readOwnershipMarker, renewOwnership } from "./worktreeLifecycle.js";

/**
 * Prepares the isolated copies in which agents work, each a git worktree on a branch of its own.
 */

export interface PreparedWorkspace {
  /** The path of the copy, without resolving links. */
  workspace: string;
  /** The branch of the copy. */
  branch: string;
  /** The top folder of the repository. */
  repo: string;
  baseRef: string;
  /** False when the copy already existed. */
  created: boolean;
  /** The commit whose files a copy on a new branch holds. The agent may move the branch at once. */
  madeFrom?: string;
  /** The error of the repository's own hook. The new copy is complete nevertheless. */
  hookFailure?: string;
}

/** Something else has the name of a new lane's branch. */
export class LaneNameTakenError extends AgentBridgeError {}

/**
 * Creates the isolated copy of a repository for one agent and task, or reuses the existing one. An
 * existing copy isn't changed and keeps its uncommitted work. `laneName` is the task's id, or a
 * variant of it. A lane that is new never continues on an existing branch: only its agent could have
 * made that, and would choose with it by which checks it is judged.
 */
export async function prepareWorkspace(
  repositoryPath: string,
  agentId: string,
  laneName: string,
  { baseRef = "HEAD", isNew = false }: { baseRef?: string; isNew?: boolean } = {},
): Promise<PreparedWorkspace> {
  const agent = safeComponent("agent", agentId);
  const task = safeComponent("task_id", laneName);
  const ownBranch = laneBranch(agent, task);
  const laneReference = `refs/heads/${ownBranch}`;
  const { top: repo, commits } = await resolveRepo(repositoryPath, [baseRef, laneReference]);
  let [base = null, earlier = null] = commits;
  if (base === null) earlier = orNull(await commitAt(repo, laneReference));
  await requirePlainHeads(repo);
  const workspace = await placeOfCopy(repo, agent, task);
  await assertCopyIsClosed(workspace);

  const registration = await findRegistration(repo, workspace);
  if (registration && !registration.prunable) {
    if (await canBeUsed(registration, workspace)) {
      const { problem } = await lookAtGitFolder({ folder: workspace });
      if (problem !== null) throw new AgentBridgeError(problem);
      await assertExamIsCheckedOut(workspace);
      const current = registration.branch ?? ownBranch;
      // The agent may have switched its copy to another one.
      const branch = isPlainInShell(current) ? current : ownBranch;
      await renewOwnership(workspace);
      return { workspace, branch, repo, baseRef, created: false };
    }
    await runGit(repo, ["worktree", "unlock", workspace]);
    await runGit(repo, ["worktree", "remove", workspace]);
    // The branch may date from that failed attempt. Git refuses to delete it if it has commits of
    // its own.
    if ((await tryGit(repo, ["branch", "--delete", ownBranch])) !== null) earlier = null;
  } else if (registration) {
    // Removes only this entry. `git worktree prune` would also remove copies on a drive that is
    // temporarily not connected.
    await runGit(repo, ["worktree", "remove", workspace]);
  }
  // A new copy leaves out the same folders.
  await assertExamIsCheckedOut(repo);
  await makeFolderOfCopies(path.dirname(workspace));
  await assertCopyIsClosed(workspace);
  if (await isThere(workspace)) {
    if (await wasMoved(repo, workspace)) {
      throw new AgentBridgeError(
        `${workspace} was moved with its repository, and git doesn't know it there. Run “git worktree repair” in ${repo}, followed by the path of this copy.`,
      );
    }
    throw new AgentBridgeError(
      `path exists but is not a registered worktree: ${workspace}. Remove it manually or pick a different task id.`,
    );
  }
  if (earlier !== null && isNew) throw nameTaken(ownBranch);
  if (earlier === null && base === null) {
    throw new AgentBridgeError(
      `${repo} has no commit yet that a copy could be made from. Commit something there, then start again.`,
    );
  }
  const at = earlier ?? base;
  if (at !== null) await requireReadableCommit(repo, at);
  const madeFrom = earlier === null ? base : null;
  const hookFailure =
    madeFrom === null
      ? await addWorktree(repo, workspace, [ownBranch])
      : await addOnNewBranch(repo, workspace, ownBranch, madeFrom);
  const start = earlier && base ? orNull(await mergeBase(repo, earlier, base)) : base;
  await markWorktreeOwned(workspace, ownBranch, repo, start);
  return {
    ...{ workspace, branch: ownBranch, repo, baseRef, created: true },
    ...(madeFrom !== null && { madeFrom }),
    ...(hookFailure !== null && { hookFailure }),
  };
}

/** Git still has a copy of this name, in a place where there is none. */
async function wasMoved(repo: string, workspace: string): Promise<boolean> {
  for (const linked of await linkedWorktrees(repo).catch(() => [])) {
    const isNamesake = path.basename(linked.path) === path.basename(workspace);
    if (isNamesake && !(await isThere(linked.path))) return true;
  }
  return false;
}

function nameTaken(branch: string): LaneNameTakenError {
  return new LaneNameTakenError(
    `the branch ${branch} is there already. Rename or delete it, then start again.`,
  );
}

/** A copy stays where it was made, even if its repository has been renamed since. */
export async function placeOfCopy(repo: string, agent: string, task: string): Promise<string> {
  const place = copyFolder(repo, agent, task);
  for (const linked of await linkedWorktrees(repo).catch(() => [])) {
    if (path.basename(linked.path) !== path.basename(place) || linked.path === place) continue;
    const marker = await readOwnershipMarker(linked.own);
    const isOurs = marker?.workspace === linked.path && marker.branch === laneBranch(agent, task);
    if (isOurs && (await isThere(linked.path))) return linked.path;
  }
  return place;
}

async function makeFolderOfCopies(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true });
  } catch (error) {
    throw new AgentBridgeError(
      `copies lie beside their repository, in ${folder}, and that folder can't be made: ${whyNotWritten(error)}. Work in a clone of it in a folder of your own, or move it there`,
    );
  }
}

/** The copy is made from the commit itself, since the agent can already move the branch. */
async function addOnNewBranch(
  repo: string,
  workspace: string,
  branch: string,
  commit: string,
): Promise<string | null> {
  if (!(await makeBranch(repo, branch, commit))) throw nameTaken(branch);
  const reference = `refs/heads/${branch}`;
  try {
    const hookFailure = await addWorktree(repo, workspace, [commit, "--detach"]);
    await runGit(workspace, ["symbolic-ref", "HEAD", reference]);
    return hookFailure;
  } catch (error) {
    // Otherwise the next attempt would reuse the branch at this old commit. It is deleted only if
    // it hasn't moved, and nothing that it has been made to point to.
    if (!(await findRegistration(repo, workspace).catch(() => undefined))) {
      await tryGit(repo, ["update-ref", "--no-deref", "-d", reference, commit]);
    }
    throw error;
  }
}

/** The answer is null, or the error of a hook that failed after git had completed the copy. */
async function addWorktree(
  repo: string,
  workspace: string,
  at: readonly string[],
): Promise<string | null> {
  try {
    await runGit(repo, ["worktree", "add", "--quiet", workspace, ...at]);
    return null;
  } catch (error) {
    // If git can't finish a copy, it removes it again. While it is creating one, the copy is
    // locked.
    const registration = await findRegistration(repo, workspace).catch(() => undefined);
    if (registration && !registration.locked && !registration.prunable) {
      return errorMessageOf(error);
    }
    throw error;
  }
}

/** The top folder of the repository that contains a path, and the commits that revisions name. */
async function resolveRepo(repositoryPath: string, revisions: readonly string[]) {
  if (!path.isAbsolute(repositoryPath)) {
    throw new AgentBridgeError(`repo path must be absolute: ${repositoryPath}`);
  }
  if (!(await isThere(repositoryPath))) {
    throw new AgentBridgeError(`repo path does not exist: ${repositoryPath}`);
  }
  const workTree = required(await workTreeOf(repositoryPath, revisions));
  if (workTree !== null) return workTree;
  throw new AgentBridgeError(
    (await workTreeElsewhere(repositoryPath)) ?? `not inside a git work tree: ${repositoryPath}`,
  );
}

const SAFE_COMPONENT_RE = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;

/** Whether an id can be used in the names of branches and folders. */
export function isSafeComponent(value: string): boolean {
  return SAFE_COMPONENT_RE.test(value.trim());
}

function safeComponent(field: "agent" | "task_id", value: string): string {
  if (isSafeComponent(value)) return value.trim();
  throw new AgentBridgeError(
    `${field} must match [A-Za-z0-9._-] and start alphanumeric; got: ${JSON.stringify(value)}`,
  );
}

/**
 * The worktree that git lists for the copy's path. Git lists real paths, while this one may contain
 * links or differ in letter case.
 */
export async function findRegistration(
  repo: string,
  workspace: string,
  options?: GitOptions,
): Promise<WorktreeRegistration | undefined> {
  const realPath = (folder: string) => normalizedPath(realPathOfExistingPart(folder));
  const wanted = realPath(workspace);
  const name = path.basename(workspace).toLowerCase();
  const isWanted = ({ path: listed }: { path: string }) =>
    normalizedPath(listed) === wanted ||
    // Resolves only paths with the same name, because other copies may lie on a drive that doesn't
    // respond.
    (path.basename(listed).toLowerCase() === name && realPath(listed) === wanted);
  // Git is asked only about a copy that it has, because most copies are new.
  const linked = await linkedWorktrees(repo).catch(() => null);
  if (linked && !linked.some(isWanted)) return undefined;
  return (await readWorktrees(repo, options)).find(isWanted);
}

/**
 * True when the copy can be reused, false when git began it but its folder is gone. Git locks a
 * worktree while creating it, so a copy with that lock may be incomplete.
 */
async function canBeUsed(entry: WorktreeRegistration, workspace: string): Promise<boolean> {
  if (!entry.locked) return true;
  const unfinished = entry.lockedReason === "initializing";
  if (await isThere(workspace)) {
    if (!unfinished) return true;
    throw new AgentBridgeError(
      `the isolated copy at ${workspace} is not finished: git was stopped while making it, or another start is making it now. Wait a minute and start again. If it stays so, delete that folder and start again.`,
    );
  }
  if (unfinished) return false;
  const reason = entry.lockedReason === "" ? "" : ` (${entry.lockedReason})`;
  throw new AgentBridgeError(
    `the isolated copy at ${workspace} is locked${reason} and its folder is gone. Connect the drive it is on, or unlock it in a git tool, then start again.`,
  );
}

async function isThere(target: string): Promise<boolean> {
  try {
    await lstat(target);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

/** Throws unless the path is that of an existing folder, absolute, and closed to other accounts. */
export async function requireWorkspace(workspace: string): Promise<void> {
  if (!path.isAbsolute(workspace)) {
    throw new AgentBridgeError(`workspace path must be absolute: ${workspace}`);
  }
  const status = await stat(workspace).catch(() => null);
  if (!status?.isDirectory()) throw new AgentBridgeError(`workspace does not exist: ${workspace}`);
  await assertCopyIsClosed(workspace);
}
