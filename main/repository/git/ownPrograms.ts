import { readdir } from "node:fs/promises";
import path from "node:path";
import { isMissing } from "../../platform/heldFiles.js";
import { readRegularFileUpTo } from "../../platform/regularFiles.js";

/** Each line of a settings file that git writes itself when it makes or clones a repository. */
const PLAIN_LINE =
  /^\s*(?:$|\[(?:core|user|(?:remote|branch) "[^"\\]*")\]$|(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|url|fetch|remote|merge|name|email) = [^\\]*$)/;

/** Whether a repository has settings or hooks of its own with which git could start programs. */
export async function mayStartPrograms(gitFolder: string): Promise<boolean> {
  try {
    const hooks = await readdir(path.join(gitFolder, "hooks")).catch((error) => {
      if (isMissing(error)) return [];
      throw error;
    });
    if (hooks.some((name) => !name.endsWith(".sample"))) return true;
    const settings = await readRegularFileUpTo(path.join(gitFolder, "config"), 64 * 1024);
    return !settings
      .toString()
      .split("\n")
      .every((line) => PLAIN_LINE.test(line));
  } catch {
    return true;
  }
}
