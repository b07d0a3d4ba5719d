import { stat } from "node:fs/promises";
import path from "node:path";
import { COPIES_SUFFIX, repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { comparableName, pathSyntaxOf } from "../platform/paths.js";

/**
 * Where the isolated copies of a repository lie: in a folder beside it, one for each agent and
 * task.
 */

/** The folder that holds the isolated copies of a repository. */
export function worktreesRoot(repository: string): string {
  return path.join(path.dirname(repository), path.basename(repository) + COPIES_SUFFIX);
}

/** The copy for one agent and task. */
export function copyFolder(repository: string, agentId: string, taskId: string): string {
  return path.join(worktreesRoot(repository), copyName(agentId, taskId));
}

/** The branch on which an agent does a task. */
export function laneBranch(agentId: string, taskId: string): string {
  return `${laneBranchFolder(agentId)}/${taskId.toUpperCase()}`;
}

/** The beginning that all branches of an agent share. */
export function laneBranchFolder(agentId: string): string {
  return `cv/${agentId.toLowerCase()}`;
}

/**
 * The repository to which a copy belongs, judged by its path. Any other folder is returned
 * unchanged.
 */
export async function repositoryOfCopy(folder: string): Promise<string> {
  const repository = repositoryBesideCopy(folder);
  if (repository === null) return folder;
  return await stat(path.join(repository, ".git")).then(
    () => repository,
    () => folder,
  );
}

function copyName(agentId: string, taskId: string): string {
  return `${agentId.toLowerCase()}-${taskId.toUpperCase()}`;
}

/**
 * Whether the path is one at which a copy for this agent and task could lie, for any repository.
 */
export function isCopyPlace(
  folder: string,
  agentId: string,
  taskId: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const { basename, dirname } = pathSyntaxOf(platform);
  const comparable = (name: string) => comparableName(name, platform);
  return (
    comparable(basename(folder)) === comparable(copyName(agentId, taskId)) &&
    comparable(basename(dirname(folder))).endsWith(COPIES_SUFFIX)
  );
}
