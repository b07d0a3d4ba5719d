import { existsSync } from "node:fs";
import path from "node:path";
import { COPIES_SUFFIX, repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import {
  comparableName,
  isPathInside,
  pathSyntaxOf,
  realOrResolved,
  sameFolder,
} from "../platform/paths.js";
import { gitFoldersOf, linkedWorktrees } from "./git/folders.js";

/**
 * Where the isolated copies of a repository lie: in a folder beside it, one for each agent and
 * task.
 */

/** The folder that holds the isolated copies of a repository. */
export function worktreesRoot(repository: string): string {
  return path.join(path.dirname(repository), path.basename(repository) + COPIES_SUFFIX);
}

/** The copy of a lane. `laneName` is the task's id, or a variant of it. */
export function copyFolder(repository: string, agentId: string, laneName: string): string {
  return path.join(worktreesRoot(repository), copyName(agentId, laneName));
}

/**
 * The repository to which a copy belongs, judged by its path. Null for any other folder, and if the
 * repository is gone.
 */
export async function repositoryOfCopy(folder: string): Promise<string | null> {
  const repository = repositoryBesideCopy(folder);
  if (repository === null) return null;
  if (existsSync(path.join(repository, ".git"))) return repository;
  // A board can name hundreds of copies that are gone.
  return existsSync(folder) ? await renamedRepositoryOf(folder).catch(() => null) : null;
}

/**
 * Tells whether a real path lies in the operator's own folder or in another copy of the repository to which a
 * copy belongs. An empty one lies nowhere, and not in the folder in which the application was started.
 */
export async function otherFoldersThan(copy: string): Promise<(place: string) => boolean> {
  const repository = await repositoryOfCopy(copy);
  const others = repository === null ? [] : [realOrResolved(repository), path.dirname(copy)];
  return (place) =>
    place !== "" &&
    !isPathInside(place, copy) &&
    others.some((other) => isPathInside(place, other));
}

/**
 * After the operator renamed a repository and ran `git worktree repair`, only git knows which one a
 * copy belongs to. Both have to name each other, because an agent can write to its copy.
 */
async function renamedRepositoryOf(copy: string): Promise<string | null> {
  const { own, common } = await gitFoldersOf(copy);
  if (path.basename(common) !== ".git") return null;
  const repository = path.dirname(common);
  const copies = await linkedWorktrees(repository);
  const isIts = copies.some((linked) => linked.path === copy && sameFolder(linked.own, own));
  return isIts ? repository : null;
}

function copyName(agentId: string, laneName: string): string {
  return `${agentId.toLowerCase()}-${laneName.toUpperCase()}`;
}

/**
 * The names that a lane's copy and branch can have: the task's id, and the same with a number, for
 * when another board's task of this id has them. No task's id contains a dot.
 */
export function laneNameAt(taskId: string, position: number): string {
  return position === 1 ? taskId : `${taskId}.${position}`;
}

/** The lane name of a copy, judged by its path. Null if it can't belong to this agent and task. */
export function laneNameOf(
  copy: string,
  agentId: string,
  taskId: string,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const name = pathSyntaxOf(platform).basename(copy);
  const number = /\.\d+$/.exec(name)?.[0] ?? "";
  const laneName = taskId + number;
  const expected = comparableName(copyName(agentId, laneName), platform);
  return comparableName(name, platform) === expected ? laneName : null;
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
  return (
    laneNameOf(folder, agentId, taskId, platform) !== null &&
    comparableName(basename(dirname(folder)), platform).endsWith(COPIES_SUFFIX)
  );
}
