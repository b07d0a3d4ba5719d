import { lstat, mkdir, stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isMissing } from "../platform/heldFiles.js";
import { normalizedPath, realPathOfExistingPart } from "../platform/paths.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { copyFolder } from "../repository/copyPlaces.js";
import { orNull, required } from "../repository/git/answers.js";
import { commitAt } from "../repository/git/headCommit.js";
import { isWorkTree } from "../repository/git/isWorkTree.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { type GitOptions, runGit, tryGit } from "../repository/git/runner.js";
import { topFolder } from "../repository/git/topFolder.js";
import { readWorktrees, type WorktreeRegistration } from "../repository/git/worktrees.js";
import { markWorktreeOwned, renewOwnership } from "./worktreeLifecycle.js";

export interface PreparedWorkspace {
  /** The copy's folder, links not resolved. */
  workspace: string;
  /** The branch the copy is on. */
  branch: string;
  /** The repository's top folder. */
  repo: string;
  baseRef: string;
  /** False: the copy was there already. */
  created: boolean;
  /** Why the repository's own hook failed on the new copy, which is whole nevertheless. */
  hookFailure?: string;
}

/**
 * Makes or reuses the isolated copy of a repository for one agent and task. A copy that is there is
 * left exactly as it is, uncommitted work included.
 */
export async function prepareWorkspace(
  repositoryPath: string,
  agentId: string,
  taskId: string,
  baseRef = "HEAD",
): Promise<PreparedWorkspace> {
  const agent = safeComponent("agent", agentId).toLowerCase();
  const task = safeComponent("task_id", taskId).toUpperCase();
  const repo = await resolveRepo(repositoryPath);
  const laneBranch = `cv/${agent}/${task}`;
  const workspace = copyFolder(repo, agent, task);

  const registration = await findRegistration(repo, workspace);
  if (registration && !registration.prunable) {
    if (await canBeUsed(registration, workspace)) {
      const branch = registration.branch ?? laneBranch;
      await renewOwnership(workspace);
      return { workspace, branch, repo, baseRef, created: false };
    }
    await runGit(repo, ["worktree", "unlock", workspace]);
    await runGit(repo, ["worktree", "remove", workspace]);
    // Its branch may be as old as that attempt. Git keeps one that holds work of its own.
    await tryGit(repo, ["branch", "--delete", laneBranch]);
  } else if (registration) {
    // Only this entry: a prune would drop those of copies on a drive that is merely away.
    await runGit(repo, ["worktree", "remove", workspace]);
  }
  if (await isThere(workspace)) {
    throw new AgentBridgeError(
      `path exists but is not a registered worktree: ${workspace}. Remove it manually or pick a different task id.`,
    );
  }
  await mkdir(path.dirname(workspace), { recursive: true });
  const hookFailure = await addWorktree(repo, workspace, laneBranch, baseRef);
  // A branch that was there already holds earlier work of the lane.
  const start = await mergeBase(repo, `refs/heads/${laneBranch}`, baseRef);
  await markWorktreeOwned(workspace, laneBranch, repo, orNull(start));
  const made = { workspace, branch: laneBranch, repo, baseRef, created: true };
  return hookFailure === null ? made : { ...made, hookFailure };
}

/** Null, or why a hook failed after git had made the whole copy. */
async function addWorktree(
  repo: string,
  workspace: string,
  laneBranch: string,
  baseRef: string,
): Promise<string | null> {
  const reference = `refs/heads/${laneBranch}`;
  const known = await tryGit(repo, ["show-ref", "--verify", "--quiet", reference]);
  const base = known === null ? orNull(await commitAt(repo, baseRef)) : null;
  if (known === null && base === null) {
    throw new AgentBridgeError(
      `${repo} has no commit yet that a copy could be made from. Commit something there, then start again.`,
    );
  }
  try {
    await runGit(
      repo,
      known === null
        ? ["worktree", "add", "--quiet", "-b", laneBranch, workspace, baseRef]
        : ["worktree", "add", "--quiet", workspace, laneBranch],
    );
    return null;
  } catch (error) {
    // Git takes back a copy that it can't finish, and keeps the lock of one that it is making.
    const registration = await findRegistration(repo, workspace).catch(() => undefined);
    if (registration && !registration.locked && !registration.prunable) {
      return errorMessageOf(error);
    }
    // The next start would find the branch, and work on this old commit. Only an unmoved one goes.
    if (base !== null && !registration) {
      await tryGit(repo, ["update-ref", "-d", reference, base]);
    }
    throw error;
  }
}

/** The top folder of the repository that a path lies in. */
async function resolveRepo(repositoryPath: string): Promise<string> {
  if (!path.isAbsolute(repositoryPath)) {
    throw new AgentBridgeError(`repo path must be absolute: ${repositoryPath}`);
  }
  if (!(await isThere(repositoryPath))) {
    throw new AgentBridgeError(`repo path does not exist: ${repositoryPath}`);
  }
  if (!required(await isWorkTree(repositoryPath))) {
    throw new AgentBridgeError(`not inside a git work tree: ${repositoryPath}`);
  }
  return required(await topFolder(repositoryPath));
}

const SAFE_COMPONENT_RE = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;

/** Whether an id can be a part of a branch's and a folder's name. */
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
 * What git has registered at the copy's place. Git lists real paths, and a folder on the way may be a
 * link or written in other letter case.
 */
export async function findRegistration(
  repo: string,
  workspace: string,
  options?: GitOptions,
): Promise<WorktreeRegistration | undefined> {
  const registrations = await readWorktrees(repo, options);
  const realPath = (folder: string) => normalizedPath(realPathOfExistingPart(folder));
  const wanted = realPath(workspace);
  const name = path.basename(workspace).toLowerCase();
  return registrations.find(
    ({ path: listed }) =>
      normalizedPath(listed) === wanted ||
      // Only what bears the name is looked up: other copies may lie on a drive that doesn't answer.
      (path.basename(listed).toLowerCase() === name && realPath(listed) === wanted),
  );
}

/**
 * True for a copy to be reused; false for one that git began and whose folder is gone. Git locks a
 * worktree while it makes it, so a copy with that lock may hold a part of the files only.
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

/** Refuses what is no absolute path of an existing folder. */
export async function requireWorkspace(workspace: string): Promise<void> {
  if (!path.isAbsolute(workspace)) {
    throw new AgentBridgeError(`workspace path must be absolute: ${workspace}`);
  }
  const status = await stat(workspace).catch(() => null);
  if (!status?.isDirectory()) throw new AgentBridgeError(`workspace does not exist: ${workspace}`);
}
