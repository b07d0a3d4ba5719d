import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { dependencyFolderOf } from "../repository/firstCommitRules.js";
import type { StatusEntry } from "../repository/git/lists.js";
import { ignoringLists } from "./commitRules.js";
import type { CopyView } from "./copyView.js";

/**
 * Of the new files in a copy, those that belong to installed packages or compiled output, which can
 * be recreated from the commit. The name of a folder isn't enough to tell, because a folder with
 * such a name may contain work.
 */
export async function installedNames(
  { git, top, tracked }: CopyView,
  entries: readonly StatusEntry[],
): Promise<ReadonlySet<string>> {
  const commit = new Set(tracked.map(({ name }) => name));
  const byTools = new Map<string, boolean>();
  const installed = new Set<string>();
  const others: string[] = [];
  for (const { name } of entries) {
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
