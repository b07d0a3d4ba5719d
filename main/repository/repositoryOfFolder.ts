import { statSync } from "node:fs";
import path from "node:path";
import { nearestExistingFolder, sameFolder } from "../platform/folderOverlap.js";
import { readRegularTextSync } from "../platform/regularFiles.js";
import type { GitAnswer, GitFailure } from "./git/answers.js";
import { sharedGitFolder } from "./git/gitFolder.js";
import { askGit } from "./git/runner.js";
import { topFolder } from "./git/topFolder.js";
import { listWorktrees } from "./git/worktrees.js";

/** The repository to which a folder belongs, according to git. */
export type RepositoryAnswer =
  | { kind: "repository"; topLevel: string; storage: string; workingTrees: string[] }
  /** Git reported that neither the folder nor any above it is in a repository. */
  | { kind: "none" }
  | Unanswered;

/** Git gave no usable answer. This must never count as "no repository". */
interface Unanswered {
  kind: "unanswered";
  reason: string;
}

/** The time limit for each git command. */
const GIT_ANSWER_TIMEOUT_MS = 5000;

const STRICTLY = {
  timeLimitMs: GIT_ANSWER_TIMEOUT_MS,
  atMost: 1024 * 1024,
  // Stricter than elsewhere: settings files named by environment variables could change the answer.
  standardSettingsFiles: true,
  // The folder may be on a different file system than its repository.
  variables: { GIT_DISCOVERY_ACROSS_FILESYSTEM: "1" },
};

/**
 * Git's complete message when there is no repository. It must match exactly: other errors can
 * contain the same words, because they quote folder names.
 */
const NO_REPOSITORY_DIAGNOSTIC =
  "fatal: not a git repository (or any of the parent directories): .git";

const UNCHECKED_REASONS = {
  gitNotFound: "git was not found",
  mainWorkingTreeUnknown:
    "git does not record which folder is the main working tree of that repository: its git directory is kept apart from it, and core.worktree is not set",
  notOnePath: "git's answer was not a single absolute path",
  workingTreesUnreadable: "git's list of that repository's working trees could not be read",
} as const;

/** Runs a separate command for each question, so that one answer can't be mistaken for another. */
export async function repositoryOfFolder(folder: string): Promise<RepositoryAnswer> {
  const from = nearestExistingFolder(folder);
  const storage = await gitStorageOf(from);
  if (storage.kind !== "path") return storage;
  const top = pathOf(await topFolder(from, STRICTLY));
  if (top.kind !== "path") return top;

  const listed = await listWorktrees(from, STRICTLY);
  if (!listed.ok) return unanswered(reasonOf(listed));
  const trees = parseWorkingTrees(listed.value);
  if (!trees) return unanswered(UNCHECKED_REASONS.workingTreesUnreadable);

  const configured = await configuredWorkingTree(storage.path);
  if (configured.kind === "unanswered") return configured;
  const workingTrees = trees.map((tree) => tree.path);
  if (configured.kind === "path") workingTrees.push(configured.path);
  else if (!trees[0]?.bare && !gitDirIs(trees[0]?.path ?? "", storage.path)) {
    return unanswered(UNCHECKED_REASONS.mainWorkingTreeUnknown);
  }
  return { kind: "repository", topLevel: top.path, storage: storage.path, workingTrees };
}

type PathAnswer = { kind: "path"; path: string } | Unanswered;

/** The common git folder of the repository that contains the folder. */
export async function gitStorageOf(folder: string): Promise<PathAnswer | { kind: "none" }> {
  const answer = await sharedGitFolder(folder, STRICTLY);
  const isNone = !answer.ok && answer.code === 128 && answer.said === NO_REPOSITORY_DIAGNOSTIC;
  return isNone ? { kind: "none" } : pathOf(answer);
}

function reasonOf({ missing, timedOut, said, detail }: GitFailure): string {
  // Agents could still run git by its full path, so this doesn't prove that there is no repository.
  if (missing) return UNCHECKED_REASONS.gitNotFound;
  if (timedOut) return `git gave no answer within ${GIT_ANSWER_TIMEOUT_MS / 1000} seconds`;
  return (said.split("\n")[0]?.trim() || detail).slice(0, 300);
}

function pathOf(answer: GitAnswer): PathAnswer {
  if (!answer.ok) return unanswered(reasonOf(answer));
  const { value } = answer;
  const printed = absolutePath(process.platform === "win32" ? value.replace(/\r$/, "") : value);
  return printed ? { kind: "path", path: printed } : unanswered(UNCHECKED_REASONS.notOnePath);
}

/**
 * Characters that make an answer unusable. A path with a line break must not be split into several,
 * and the replacement character stands for bytes that aren't valid UTF-8.
 */
const NOT_IN_A_PATH = /[\r\n\0\ufffd]/;

function absolutePath(value: string): string | undefined {
  return path.isAbsolute(value) && !NOT_IN_A_PATH.test(value) ? path.normalize(value) : undefined;
}

interface ListedTree {
  path: string;
  bare: boolean;
}

/** Parses a list in which each field ends with a NUL, and each entry with an empty field. */
export function parseWorkingTrees(text: string): ListedTree[] | undefined {
  if (!text.endsWith("\0")) return undefined;
  const trees: ListedTree[] = [];
  let open: ListedTree | undefined;
  for (const field of text.slice(0, -1).split("\0")) {
    if (open) {
      if (field === "bare") open.bare = true;
      if (field === "") open = undefined;
      continue;
    }
    const tree = field.startsWith("worktree ") && absolutePath(field.slice("worktree ".length));
    if (!tree) return undefined;
    open = { path: tree, bare: false };
    trees.push(open);
  }
  return open || trees.length === 0 ? undefined : trees;
}

async function configuredWorkingTree(storage: string): Promise<PathAnswer | { kind: "unset" }> {
  const get = ["config", "--null", "--get", "core.worktree"];
  const variables = { ...STRICTLY.variables, GIT_DIR: storage };
  const answer = await askGit(storage, get, { ...STRICTLY, variables });
  if (!answer.ok) return answer.code === 1 ? { kind: "unset" } : unanswered(reasonOf(answer));
  const value = answer.value.endsWith("\0") ? answer.value.slice(0, -1) : "";
  return value === "" || NOT_IN_A_PATH.test(value)
    ? unanswered(UNCHECKED_REASONS.notOnePath)
    : { kind: "path", path: path.resolve(storage, value) };
}

/** Whether the work tree's `.git` is the given folder, directly or through a file that names it. */
function gitDirIs(workingTree: string, storage: string): boolean {
  const entry = path.join(workingTree, ".git");
  try {
    const found = statSync(entry);
    if (found.isDirectory()) return sameFolder(entry, storage);
    if (!found.isFile()) return false;
    const named = /^gitdir: ([^\r\n]+)[\r\n]*$/.exec(readRegularTextSync(entry))?.[1];
    return named !== undefined && sameFolder(path.resolve(workingTree, named), storage);
  } catch {
    return false;
  }
}

function unanswered(reason: string): Unanswered {
  return { kind: "unanswered", reason };
}
