import { tryGit } from "./runner.js";

/**
 * Why git finds no work tree in a folder that has one: a setting of the repository points elsewhere.
 * Null when that isn't the reason.
 */
export async function workTreeElsewhere(folder: string): Promise<string | null> {
  const place = (await tryGit(folder, ["config", "--get", "core.worktree"]))?.trim();
  return place
    ? `the repository's setting core.worktree points to ${place} — “git config --unset core.worktree” in ${folder} makes git work there again`
    : null;
}
