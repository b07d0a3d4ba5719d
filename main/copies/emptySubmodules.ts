import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { SUBMODULE_MODE, trackedEntries } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";

/** Git leaves the folders of submodules empty in a new copy. */
export async function emptySubmodules(copy: string): Promise<string[]> {
  if (!existsSync(path.join(copy, ".gitmodules"))) return [];
  const entries = await trackedEntries((...ask) => runGit(copy, ...ask)).catch(() => []);
  const empty: string[] = [];
  for (const { mode, name } of entries) {
    if (mode !== SUBMODULE_MODE) continue;
    const inside = await readdir(path.join(copy, name)).catch(() => []);
    if (inside.length === 0) empty.push(name);
  }
  return empty;
}
