import { stat } from "node:fs/promises";
import { findRegistration } from "../../copies/agentBridge.js";
import { pathSyntaxOf, samePath } from "../../platform/paths.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { isCopyPlace, repositoryOfCopy } from "../../repository/copyPlaces.js";
import { copiesOf } from "../lanes/dispatchRecord.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";

/**
 * Where an agent makes requested changes: in the copy in which it began the task, whatever
 * repository the page names now. If that copy is gone or in an unexpected place, the dispatch is
 * refused.
 */
export type RevisionRepo =
  | { kind: "repo"; repo: string; workspace: string }
  /** The lane never had its own copy. */
  | { kind: "none" }
  | { kind: "refused"; message: string };

/** Calls git, so it runs before any lock is taken. Never rejects. */
export async function resolveRevisionRepo(
  boardFolderPath: string,
  taskId: string,
  agentId: string,
): Promise<RevisionRepo> {
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath)).catch(() => undefined);
  const [recorded] = copiesOf(walk, taskId, agentId);
  if (recorded === undefined) return { kind: "none" };
  const workspace = canonicalPinnedWorkspace(recorded, agentId, taskId);
  if (workspace === null) return refusal(taskId, misplaced(recorded));
  if (!(await isolatedCopyPresent(workspace))) return refusal(taskId, gone(workspace));
  const repo = await repositoryOfCopy(workspace);
  if (repo === null) return refusal(taskId, misplaced(workspace));
  try {
    const isItsCopy = await findRegistration(repo, workspace, { timeLimitMs: 10_000 });
    return isItsCopy ? { kind: "repo", repo, workspace } : refusal(taskId, misplaced(workspace));
  } catch {
    return refusal(
      taskId,
      `the repository that owns its isolated copy (${workspace}) could not be read in time.`,
    );
  }
}

/**
 * Runs under the lane's lock, just before anything is written, and only compares. Never rejects.
 */
export async function revalidateRevisionRepo(
  boardFolderPath: string,
  taskId: string,
  agentId: string,
  resolved: RevisionRepo,
): Promise<RevisionRepo> {
  if (resolved.kind === "refused") return resolved;
  const walk = await walkAnchoredEventChain(eventPathOf(boardFolderPath)).catch(() => undefined);
  const [recorded] = copiesOf(walk, taskId, agentId);
  if (resolved.kind === "none" && recorded === undefined) return resolved;
  const workspace = recorded && canonicalPinnedWorkspace(recorded, agentId, taskId);
  if (resolved.kind === "none" || !workspace || !samePath(workspace, resolved.workspace)) {
    return refusal(
      taskId,
      "this task's recorded isolated copy changed while the change request waited to be sent.",
    );
  }
  if (!(await isolatedCopyPresent(workspace))) return refusal(taskId, gone(workspace));
  return resolved;
}

function refusal(taskId: string, why: string): RevisionRepo {
  const message = `The change request for ${taskId} was not sent to the agent: ${why} Nothing was dispatched.`;
  return { kind: "refused", message };
}

const misplaced = (workspace: string) =>
  `the recorded isolated copy (${workspace}) is not where Ostrand makes copies for this task, so it was not used.`;
const gone = (workspace: string) =>
  `the isolated copy this task was started in (${workspace}) is gone. Start the task again to make a new copy.`;

/**
 * Checks a recorded path by its text alone, before any file access, because a forged one could name
 * a network share. Null when it isn't a place for copies of this agent and task.
 */
export function canonicalPinnedWorkspace(
  workspace: string,
  agentId: string,
  taskId: string,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const syntax = pathSyntaxOf(platform);
  if (
    workspace === "" ||
    /^(?:[\\/]{2}|\\\?\?\\)/.test(workspace) ||
    !syntax.isAbsolute(workspace) ||
    // With such segments, the checked path and the path that is used could differ.
    workspace.split(/[\\/]+/).some((segment) => segment === "." || segment === "..") ||
    // Without a drive letter, the path would depend on the current drive.
    (platform === "win32" && !/^[a-z]:[\\/]/i.test(workspace))
  ) {
    return null;
  }
  const resolved = syntax.resolve(workspace);
  return isCopyPlace(resolved, agentId, taskId, platform) ? resolved : null;
}

async function isolatedCopyPresent(workspace: string): Promise<boolean> {
  const status = await stat(workspace).catch(() => null);
  return status?.isDirectory() ?? false;
}
