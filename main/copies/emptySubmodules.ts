import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { listedSubmodules, SUBMODULE_MODE, trackedEntries } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";

/** Git leaves the folders of submodules empty in a new copy. */
export async function emptySubmodules(copy: string): Promise<string[]> {
  return listsSubmodules(copy) ? await emptyLinks(copy) : [];
}

/**
 * The same, apart from folders that are repositories of their own in the operator's folder, and no
 * submodules. Git saves only a link to these, so nothing can bring their files into a copy.
 */
export async function emptyFolders(
  copy: string,
  repository: string,
): Promise<{ submodules: string[]; inner: string[] }> {
  const listing = listedSubmodules((...ask) => runGit(copy, ...ask));
  const listed = await listing.catch((): string[] => []);
  const links = await emptyLinks(copy);
  // Where other copies lie in there, `.git` is a file.
  const isRepository = (name: string) => existsSync(path.join(repository, name, ".git", "HEAD"));
  return {
    submodules: listsSubmodules(copy) ? links.filter((name) => listed.includes(name)) : [],
    inner: links.filter((name) => !listed.includes(name) && isRepository(name)),
  };
}

/** A sparse checkout may leave the list out. */
function listsSubmodules(copy: string): boolean {
  return existsSync(path.join(copy, ".gitmodules"));
}

async function emptyLinks(copy: string): Promise<string[]> {
  const entries = await trackedEntries((...ask) => runGit(copy, ...ask)).catch(() => []);
  const empty: string[] = [];
  for (const { mode, name } of entries) {
    if (mode !== SUBMODULE_MODE) continue;
    const inside = await readdir(path.join(copy, name)).catch(() => []);
    if (inside.length === 0) empty.push(name);
  }
  return empty;
}
