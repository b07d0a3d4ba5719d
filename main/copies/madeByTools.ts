import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { dependencyFolderOf, ENVIRONMENT_PARTS } from "../repository/firstCommitRules.js";
import type { StatusEntry } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";
import type { CopyView } from "./copyView.js";
import { foldersAround } from "./folderNames.js";
import { ignoredNames, ignoringLists, isMarkedCache } from "./ignoreLists.js";

/**
 * Of the new files in a copy, those that tools made for themselves and can make again. `hiding` are
 * the folders with an ignore list that isn't the commit's, each with a slash at its end.
 */
export async function namesMadeByTools(
  view: CopyView,
  entries: readonly StatusEntry[],
  hiding: ReadonlySet<string>,
): Promise<ReadonlySet<string>> {
  const names = entries.map(({ name }) => name);
  const made = await installedNames(view, names);
  const caches = new Set<string>();
  for (const { code, name } of entries) {
    const [cache] = (code === "!!" && TOOL_CACHE.exec(name)) || [];
    if (cache !== undefined) caches.add(cache);
  }
  for (const folder of hiding) {
    if (await isMarkedCache(path.join(view.top, folder))) caches.add(folder);
  }
  // After "Make this a repository", only git's own list there names what CMake builds.
  const builds = names.flatMap((name) => /^(.+\/)CMakeCache\.txt$/s.exec(name)?.[1] ?? []);
  const ignored = await ignoredNames((...ask) => runGit(view.top, ...ask), builds);
  for (const folder of builds) if (ignored.has(folder)) caches.add(folder);
  const environments = new Set(
    names
      .filter((name) => name.endsWith("/pyvenv.cfg"))
      .map((name) => name.slice(0, -"pyvenv.cfg".length)),
  );
  if (caches.size + environments.size === 0) return made;

  // A folder with files of the commit isn't a tool's.
  for (const { name } of view.tracked) {
    for (const folder of foldersAround(name)) {
      caches.delete(folder);
      environments.delete(folder);
    }
  }
  for (const name of names) {
    const isTools = (folder: string) =>
      caches.has(folder) ||
      (environments.has(folder) && isEnvironmentPart(name.slice(folder.length)));
    if (foldersAround(name).some(isTools)) made.add(name);
  }
  return made;
}

/** Folders that tools create with an ignore list for the whole folder, but without a mark. */
const TOOL_CACHE =
  /^(?:.*?\/)?(?:\.husky\/_|\.(?:pytest|mypy|ruff)_cache|\.hypothesis|\.tox|htmlcov)\//s;

export const isEnvironmentPart = (name: string) =>
  name === ".gitignore" || ENVIRONMENT_PARTS.includes(name.split("/", 1)[0] ?? "");

/**
 * What belongs to installed packages or compiled output. The name of a folder isn't enough to tell,
 * because a folder with such a name may contain work.
 */
async function installedNames(
  { git, top, tracked }: CopyView,
  names: readonly string[],
): Promise<Set<string>> {
  const commit = new Set(tracked.map(({ name }) => name));
  const byTools = new Map<string, boolean>();
  const installed = new Set<string>();
  const others: string[] = [];
  for (const name of names) {
    const folder = dependencyFolderOf(name);
    if (folder === null) continue;
    if (!byTools.has(folder)) {
      const isInCommit = tracked.some((entry) => entry.name.startsWith(`${folder}/`));
      byTools.set(folder, !isInCommit && (await isInstalled(top, folder)));
    }
    if (COMPILED.test(name) || byTools.get(folder)) installed.add(name);
    else others.push(name);
  }
  // The view ignores these folders through a list of its own. Only lists that belong to the commit
  // show what it excludes.
  for (const [name, list] of await ignoringLists(git, others)) {
    if (commit.has(list)) installed.add(name);
  }
  return installed;
}

const COMPILED = /(?:^|\/)__pycache__\/[^/]+\.pyc$/;

async function isInstalled(top: string, folder: string): Promise<boolean> {
  const names = await readdir(path.join(top, folder)).catch((): string[] => []);
  switch (path.basename(folder).toLowerCase()) {
    case "__pycache__":
      return names.every((name) => name.endsWith(".pyc"));
    case "node_modules":
      // Each package manager leaves a list or folder of its own there.
      return names.some((name) => name.startsWith(".")) || isOfWorkspace(top, folder);
    default:
      return names.includes("pyvenv.cfg");
  }
}

/**
 * In a project with several packages, the dependencies of one package are installed together with
 * all others.
 */
function isOfWorkspace(top: string, folder: string): boolean {
  const part = path.dirname(folder);
  const holds = (...names: string[]) => existsSync(path.join(top, ...names));
  return part !== "." && holds(part, "package.json") && holds("node_modules");
}
