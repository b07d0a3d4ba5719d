import { existsSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import type { RepositoryInspection } from "../../common/repository/repository.js";
import { bounded, TIMED_OUT } from "../platform/deadlines.js";
import { normalizedPath } from "../platform/paths.js";
import { repositoryOfCopy } from "./copyPlaces.js";
import { type GitFailure, saysNoRepository } from "./git/answers.js";
import { checkedOut } from "./git/checkedOut.js";
import { topFolder } from "./git/topFolder.js";
import { outdatedGit } from "./git/version.js";
import { workTreeElsewhere } from "./git/workTreeSetting.js";

/** The time limit for each file access, because a drive may not respond. */
export const STAT_TIMEOUT_MS = 5000;
/** The limits for each git command, for the same reason. */
export const GIT_QUESTION = { timeLimitMs: 15_000, keepPart: true };

/** Whether a folder can host agent work. Changes nothing and never rejects. */
export async function inspectRepository(folder: unknown): Promise<RepositoryInspection> {
  const given = typeof folder === "string" ? folder.trim() : "";
  return { path: given, ...(await stateOf(given)) };
}

type Verdict = Omit<RepositoryInspection, "path">;

async function stateOf(folder: string): Promise<Verdict> {
  if (!path.isAbsolute(folder)) return { state: "missing" };
  const status = await bounded(() => stat(folder).catch(() => null), STAT_TIMEOUT_MS);
  if (status === TIMED_OUT) return { state: "timeout" };
  if (!status?.isDirectory()) return { state: "missing" };

  const [outdated, head] = await Promise.all([
    outdatedGit(folder, GIT_QUESTION),
    checkedOut(folder, GIT_QUESTION),
  ]);
  if (outdated !== null) return { state: "git-outdated", detail: outdated };
  if (!head.ok && !saysNoRepository(head)) return stateOfFailure(head);
  if (!head.ok) {
    return isDamaged(folder) ? { state: "git-error", detail: DAMAGED } : { state: "not-git" };
  }
  if (!head.value.isWorkTree) {
    const detail = await workTreeElsewhere(folder);
    return detail === null ? { state: "not-git" } : { state: "git-error", detail };
  }
  if (head.value.commit === null) return await withoutCommits(folder);
  const repository = await repositoryOfCopy(folder);
  return repository === null ? { state: "ok" } : { state: "ok", repository };
}

const DAMAGED =
  "this repository is damaged: its .git folder holds a history, but git can't read it. Restore .git/HEAD, which usually reads “ref: refs/heads/main”";

/** Making a repository there would begin a new history and hide the one that exists. */
function isDamaged(folder: string): boolean {
  return ["objects", "refs"].every((name) => existsSync(path.join(folder, ".git", name)));
}

/**
 * A first commit would include the whole repository, so its top folder is named if it isn't the
 * given one.
 */
async function withoutCommits(folder: string): Promise<Verdict> {
  const answer = await topFolder(folder, GIT_QUESTION);
  if (!answer.ok) return { state: "no-commits" };
  const top = path.resolve(answer.value);
  const comparableTop = await comparablePath(top);
  const comparableFolder = comparableTop && (await comparablePath(folder));
  if (!comparableFolder) return { state: "timeout" };
  return comparableTop === comparableFolder
    ? { state: "no-commits" }
    : { state: "no-commits", repository: top };
}

function stateOfFailure({ notLookedAt, missing, timedOut, detail }: GitFailure): Verdict {
  if (notLookedAt) return { state: "unknown", detail };
  if (missing) return { state: "git-missing" };
  return timedOut ? { state: "timeout" } : { state: "git-error", detail };
}

/**
 * A path in a form that can be compared, with links resolved. Undefined when the drive didn't
 * answer in time.
 */
export async function comparablePath(target: string): Promise<string | undefined> {
  const real = await bounded(() => realpath(target).catch(() => target), STAT_TIMEOUT_MS);
  return real === TIMED_OUT ? undefined : normalizedPath(real);
}
