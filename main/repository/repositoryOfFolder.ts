import { lstatSync, statSync } from "node:fs";
import path from "node:path";
import { findProgram } from "../platform/findProgram.js";
import { nearestExistingFolder, selfAndAncestors } from "../platform/folderOverlap.js";
import { isMissing } from "../platform/heldFiles.js";
import { realOrResolved, sameFolder } from "../platform/paths.js";
import { readRegularFileUpTo, readRegularTextSync } from "../platform/regularFiles.js";
import type { GitFailure } from "./git/answers.js";
import { linkedWorktrees } from "./git/folders.js";
import { sharedGitFolder, topAndSharedGitFolder } from "./git/gitFolder.js";
import { askGit } from "./git/runner.js";
import { listWorktrees } from "./git/worktrees.js";

/** The repository to which a folder belongs, according to git. */
type RepositoryAnswer =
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

export async function repositoryOfFolder(folder: string): Promise<RepositoryAnswer> {
  const from = nearestExistingFolder(folder);
  const couldBeInOne = selfAndAncestors(realOrResolved(from)).some(gitCouldFindOneIn);
  // On a machine without git, no folder counts as checked.
  if (!couldBeInOne && findProgram("git") !== null) return { kind: "none" };
  const folders = await topAndSharedGitFolder(from, STRICTLY);
  if (!folders.ok) return saysNone(folders) ? { kind: "none" } : unanswered(reasonOf(folders));
  // With another number of lines, one answer could be mistaken for the other.
  if (folders.value.length !== 2) return unanswered(UNCHECKED_REASONS.notOnePath);
  const [top, storage] = folders.value.map(pathIn);
  if (!top || !storage) return unanswered(UNCHECKED_REASONS.notOnePath);
  const ordinary = await ordinaryWorkingTrees(storage);
  if (ordinary) return { kind: "repository", topLevel: top, storage, workingTrees: ordinary };

  const listed = await listWorktrees(from, STRICTLY);
  if (!listed.ok) return unanswered(reasonOf(listed));
  const trees = parseWorkingTrees(listed.value);
  if (!trees) return unanswered(UNCHECKED_REASONS.workingTreesUnreadable);

  const configured = await configuredWorkingTree(storage);
  if (configured.kind === "unanswered") return configured;
  const workingTrees = trees.map((tree) => tree.path);
  if (configured.kind === "path") workingTrees.push(configured.path);
  else if (!trees[0]?.bare && !gitDirIs(trees[0]?.path ?? "", storage)) {
    return unanswered(UNCHECKED_REASONS.mainWorkingTreeUnknown);
  }
  return { kind: "repository", topLevel: top, storage, workingTrees };
}

/** Looks for anything by which git recognises a repository in a folder. */
export function gitCouldFindOneIn(folder: string): boolean {
  const mayHold = (name: string) => {
    try {
      lstatSync(path.join(folder, name));
      return true;
    } catch (error) {
      return !isMissing(error);
    }
  };
  if (mayHold(".git")) return true;
  return mayHold("HEAD") && ((mayHold("objects") && mayHold("refs")) || mayHold("commondir"));
}

const SETTINGS_MAX_BYTES = 1024 * 1024;

/**
 * The working trees of a repository whose storage is the `.git` folder of its main one, read from
 * git's files. Undefined for any other repository: only git can tell its working trees.
 */
async function ordinaryWorkingTrees(storage: string): Promise<string[] | undefined> {
  if (path.basename(storage) !== ".git") return undefined;
  const main = path.dirname(storage);
  try {
    const settings = await readRegularFileUpTo(path.join(storage, "config"), SETTINGS_MAX_BYTES);
    // Git obeys `core.worktree` only in this file, and in another one that this file must allow
    // with `extensions.worktreeConfig`.
    if (/worktree/i.test(settings.toString())) return undefined;
    const trees = [main, ...(await linkedWorktrees(main)).map((linked) => linked.path)];
    return trees.every((tree) => absolutePath(tree) !== undefined) ? trees : undefined;
  } catch {
    return undefined;
  }
}

type PathAnswer = { kind: "path"; path: string } | Unanswered;

/** The common git folder of the repository that contains the folder. */
export async function gitStorageOf(folder: string): Promise<PathAnswer | { kind: "none" }> {
  const answer = await sharedGitFolder(folder, STRICTLY);
  if (!answer.ok) return saysNone(answer) ? { kind: "none" } : unanswered(reasonOf(answer));
  const found = pathIn(answer.value);
  return found ? { kind: "path", path: found } : unanswered(UNCHECKED_REASONS.notOnePath);
}

function saysNone({ code, said }: GitFailure): boolean {
  return code === 128 && said === NO_REPOSITORY_DIAGNOSTIC;
}

function reasonOf({ missing, timedOut, said, detail }: GitFailure): string {
  // Agents could still run git by its full path, so this doesn't prove that there is no repository.
  if (missing) return UNCHECKED_REASONS.gitNotFound;
  if (timedOut) return `git gave no answer within ${GIT_ANSWER_TIMEOUT_MS / 1000} seconds`;
  return (said.split("\n")[0]?.trim() || detail).slice(0, 300);
}

function pathIn(line: string): string | undefined {
  return absolutePath(process.platform === "win32" ? line.replace(/\r$/, "") : line);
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
