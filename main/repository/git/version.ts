/*
 * Takes the first version number from git's answer and compares major and minor as numbers, so
 * that 2.9 is older than 2.10.
 */
import { OLDEST_GIT } from "../../../common/repository/repository.js";
import { orNull } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** Git's version if Ostrand can't work with it. */
export async function outdatedGit(folder: string, options?: GitOptions): Promise<string | null> {
  const answer = orNull(await askGit(folder, ["version"], options)) ?? "";
  const [version, major, minor] = /(\d+)\.(\d+)[.\w]*/.exec(answer) ?? [];
  // A failed command or an answer without a number counts as not outdated.
  if (!version) return null;
  const [oldestMajor = 0, oldestMinor = 0] = OLDEST_GIT.split(".").map(Number);
  const isOutdated =
    Number(major) < oldestMajor || (Number(major) === oldestMajor && Number(minor) < oldestMinor);
  return isOutdated ? version : null;
}
