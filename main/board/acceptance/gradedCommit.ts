import { realpath } from "node:fs/promises";
import type { ExamPinGrade } from "../../../common/packetVerification.js";
import { isPathInside } from "../../platform/paths.js";
import { OBSERVE_MAX_BUFFER, runGit } from "../../verify/bridgeGit.js";
import { hidesWorktreeChanges } from "../../verify/checkInputsCompare.js";
import { type PinnedDispatchLookup, resolveExamPin } from "./pinnedDispatch.js";

/** A copy at one moment: its exam, and its commit when git could tell. */
export interface GradedWork {
  exam: ExamPinGrade;
  commit: GradedCommit | undefined;
}

export async function readGradedWork(
  workspace: string,
  lookup: PinnedDispatchLookup,
): Promise<GradedWork> {
  return { exam: await resolveExamPin(lookup), commit: await readGradedCommit(workspace) };
}

/**
 * What checks have graded, from the copy as they found it and as they left it. An agent may still be
 * at work there, and a commit that came while they ran has not been checked.
 */
export function gradedThroughout(found: GradedWork, left: GradedWork): GradedWork {
  const exam = found.exam.status === "intact" ? left.exam : found.exam;
  if (!found.commit || !left.commit) return { exam, commit: undefined };
  const { head } = left.commit;
  const stayed = found.commit.head === head;
  const clean = stayed && found.commit.clean && left.commit.clean;
  const moved = `the copy got commit ${head?.slice(0, 8)} while the checks ran — run them again`;
  return {
    exam: stayed ? exam : { ...exam, details: [...exam.details, moved] },
    commit: { head, clean },
  };
}

/** The commit, and whether the copy held nothing else. */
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
async function readGradedCommit(workspace: string): Promise<GradedCommit | undefined> {
  const options = { atMost: OBSERVE_MAX_BUFFER };
  try {
    const head = (await runGit(workspace, ["rev-parse", "HEAD"])).trim();
    const top = (await runGit(workspace, ["rev-parse", "--show-toplevel"])).trim();
    // A setting can make git look at another folder than the one that the checks run in.
    const looksHere = isPathInside(await realpath(workspace), await realpath(top));
    const status = await runGit(workspace, STATUS_WITH_EVERYTHING, options);
    const listing = await runGit(workspace, ["ls-files", "-v"], options);
    const hidden = listing.split("\n").some((line) => hidesWorktreeChanges(line.slice(0, 1)));
    return { head: head || undefined, clean: looksHere && status.trim() === "" && !hidden };
  } catch {
    return undefined;
  }
}
