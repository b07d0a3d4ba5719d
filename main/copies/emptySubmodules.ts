import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { listedSubmodules, SUBMODULE_MODE, trackedEntries } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";

/** Git leaves the folders of submodules empty in a new copy. */
export async function emptySubmodules(copy: string): Promise<string[]> {
  if (!existsSync(path.join(copy, ".gitmodules"))) return [];
  const listing = listedSubmodules((...ask) => runGit(copy, ...ask));
  const listed = await listing.catch((): string[] => []);
  return (await emptyLinks(copy)).filter((name) => listed.includes(name));
}

/**
 * Folders of the operator's repository that are repositories of their own, and no submodules. Git
 * saves only a link to them, so nothing can bring their files into a copy.
 */
export async function innerRepositories(copy: string, repository: string): Promise<string[]> {
  const submodules = await emptySubmodules(copy);
  // Where other copies lie in there, `.git` is a file.
  const isRepository = (name: string) => existsSync(path.join(repository, name, ".git", "HEAD"));
  return (await emptyLinks(copy)).filter(
    (name) => !submodules.includes(name) && isRepository(name),
  );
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
