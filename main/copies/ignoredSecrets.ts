import { isSecretFile } from "../../common/lib/secretFileNames.js";
import { SECRET_PATHSPECS } from "../repository/firstCommitRules.js";
import { namesIn } from "../repository/git/lists.js";
import { tryGit } from "../repository/git/runner.js";

/** The operator's files with passwords or keys, such as `.env`, that git ignores. A new copy has none. */
export async function ignoredSecrets(repository: string): Promise<string[]> {
  // With the last option, git doesn't search folders that are ignored as a whole, such as those of
  // packages.
  const list = ["ls-files", "-z", "--others", "--ignored", "--exclude-standard", "--directory"];
  const listed = await tryGit(repository, [...list, "--", ...SECRET_PATHSPECS]);
  return namesIn(listed ?? "").filter((name) => !name.endsWith("/") && isSecretFile(name));
}
