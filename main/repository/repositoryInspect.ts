import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { RepositoryInspection } from "../../common/repository/repository.js";
import { bounded, TIMED_OUT } from "../platform/deadlines.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { normalizedPath } from "../platform/paths.js";
import { defaultGitRunner, type GitRunResult, gitReason } from "./git.js";

/** For each question to the file system: a drive may not answer. */
export const STAT_TIMEOUT_MS = 5000;

/** Whether a folder can host agent work. Changes nothing and never fails. */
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

  const inside = await ask(folder, "--is-inside-work-tree");
  if ("state" in inside) return inside;
  if (inside.code !== 0) {
    if (/not a git repository/i.test(inside.stderr)) return { state: "not-git" };
    const detail = gitReason(inside.stderr) || `git exited ${inside.code}`;
    return { state: "git-error", detail };
  }
  if (inside.stdout.trim() !== "true") return { state: "not-git" };

  const commit = await ask(folder, "--verify", "--quiet", "HEAD^{commit}");
  if ("state" in commit) return commit;
  if (commit.code === 0) return { state: "ok" };
  return await withoutCommits(folder);
}

/** A first commit saves the whole repository, so its top is named when it isn't the given folder. */
async function withoutCommits(folder: string): Promise<Verdict> {
  const answer = await ask(folder, "--show-toplevel");
  const printed = "state" in answer || answer.code !== 0 ? "" : answer.stdout.trim();
  if (printed === "") return { state: "no-commits" };
  const top = path.resolve(printed);
  const comparableTop = await comparablePath(top);
  const comparableFolder = comparableTop && (await comparablePath(folder));
  if (!comparableFolder) return { state: "timeout" };
  return comparableTop === comparableFolder
    ? { state: "no-commits" }
    : { state: "no-commits", repository: top };
}

/** One question to `git rev-parse`, or the state that its failure to answer stands for. */
async function ask(folder: string, ...question: string[]): Promise<GitRunResult | Verdict> {
  try {
    const run = await defaultGitRunner(["rev-parse", ...question], folder);
    return run.timedOut ? { state: "timeout" } : run;
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return { state: "git-missing" };
    const detail = errorMessageOf(error);
    return { state: "git-error", detail };
  }
}

/**
 * The text by which two paths are compared once their links are followed. Undefined: the drive gave
 * no answer in time.
 */
export async function comparablePath(target: string): Promise<string | undefined> {
  const real = await bounded(() => realpath(target).catch(() => target), STAT_TIMEOUT_MS);
  return real === TIMED_OUT ? undefined : normalizedPath(real);
}
