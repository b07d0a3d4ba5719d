import path from "node:path";
import { isSecretFileName } from "../../common/lib/secretFileNames.js";
import { linkStatusOf } from "../platform/findProgram.js";
import { namesIn } from "../repository/git/lists.js";
import { tryGit } from "../repository/git/runner.js";

/** The files in the operator's folder that he has never committed, without those that git ignores. */
export async function newFilesIn(repository: string): Promise<string[]> {
  const ask = ["ls-files", "-z", "--others", "--exclude-standard"];
  return namesIn((await tryGit(repository, ask)) ?? "");
}

/** Where there are more, they are hardly there for a task. */
const AT_MOST = 10;
/** Hidden, or with characters that would end their quotation in a brief. */
const NEVER_NAMED = /(?:^|[\\/])\.|[`\p{Cc}\p{Zl}\p{Zp}]/u;
/** People also keep their passwords in a table or a letter. */
const LISTS_PASSWORDS = /pass(?:w|phrase|code)|kennw/i;

/**
 * Those that an agent may read there, since its copy lacks them. Links and folders aren't among them:
 * anything can lie behind a link, and git lists another repository as one folder.
 */
export function filesForAgents(repository: string, names: readonly string[]): string[] {
  const named: string[] = [];
  // There can be hundreds of thousands.
  for (const name of names) {
    if (NEVER_NAMED.test(name) || LISTS_PASSWORDS.test(name) || isSecretFileName(name)) continue;
    if (named.length === AT_MOST) return [];
    named.push(name);
  }
  return named.filter((name) => linkStatusOf(path.join(repository, name))?.isFile());
}
