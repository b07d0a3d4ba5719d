import { isSecretFile } from "../../common/lib/secretFileNames.js";
import { SECRET_PATHSPECS } from "../repository/firstCommitRules.js";
import { namesIn } from "../repository/git/lists.js";
import { tryGit } from "../repository/git/runner.js";

/** The operator's files with passwords or keys, such as `.env`, that git ignores. A new copy has none. */
export async function ignoredSecrets(repository: string): Promise<string[]> {
  return (await ignoredFiles(repository, SECRET_PATHSPECS)).filter(isSecretFile);
}

/** The files of Python's modules, such as `shop.config`, that git ignores. The shortest path is first. */
export async function ignoredModules(
  repository: string,
  modules: readonly string[],
): Promise<string[]> {
  if (modules.length === 0) return [];
  const files = modules.map((name) => `:(glob)**/${name.replaceAll(".", "/")}.py`);
  return (await ignoredFiles(repository, files)).sort((one, other) => one.length - other.length);
}

async function ignoredFiles(repository: string, places: readonly string[]): Promise<string[]> {
  // With the last option, git doesn't search folders that are ignored as a whole, such as those of
  // packages.
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const listed = await tryGit(repository, [...list, "--", ...places]);
  return namesIn(listed ?? "").filter((name) => !name.endsWith("/"));
}
