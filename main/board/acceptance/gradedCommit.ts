import { OBSERVE_MAX_BUFFER, runGit } from "../../verify/bridgeGit.js";
import { hidesWorktreeChanges } from "../../verify/checkInputsCompare.js";

/** What a verification graded: the commit, and whether the copy held nothing else. */
export interface GradedCommit {
  head: string | undefined;
  clean: boolean;
}

/** No setting may hide a change, or a copy would count as clean that isn't. */
export const STATUS_WITH_EVERYTHING = [
  "status",
  "--porcelain",
  "--untracked-files=normal",
  "--ignore-submodules=none",
];

/** undefined: git couldn't tell, which counts as not clean. */
export async function readGradedCommit(workspace: string): Promise<GradedCommit | undefined> {
  const options = { atMost: OBSERVE_MAX_BUFFER };
  try {
    const head = (await runGit(workspace, ["rev-parse", "HEAD"])).trim();
    const status = await runGit(workspace, STATUS_WITH_EVERYTHING, options);
    const listing = await runGit(workspace, ["ls-files", "-v"], options);
    const hidden = listing.split("\n").some((line) => hidesWorktreeChanges(line.slice(0, 1)));
    return { head: head || undefined, clean: status.trim() === "" && !hidden };
  } catch {
    return undefined;
  }
}
