import { statSync } from "node:fs";
import path from "node:path";
import { nearestExistingFolder, sameFolder } from "../platform/folderOverlap.js";
import { readRegularTextSync } from "../platform/regularFiles.js";
import { callGit, cleanGitEnvironment } from "./git.js";

/** What git says about the repository that a folder belongs to. */
export type RepositoryAnswer =
  | { kind: "repository"; topLevel: string; storage: string; workingTrees: string[] }
  /** Git says exactly that there is none at or above the folder. */
  | { kind: "none" }
  | Unanswered;

/** Git gave no usable answer. It never counts as "no repository". */
export interface Unanswered {
  kind: "unanswered";
  reason: string;
}

/** The longest wait for each answer of git. */
const GIT_ANSWER_TIMEOUT_MS = 5000;
const GIT_OUTPUT_LIMIT = 1024 * 1024;

/**
 * All that git says when neither the folder nor one above it holds a repository. Other failures
 * contain these words too, since git names folders in them, and a folder may have any name.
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

/** Asks one question after another, so that no answer can run into another. */
export async function repositoryOfFolder(folder: string): Promise<RepositoryAnswer> {
  const from = nearestExistingFolder(folder);
  const storage = await gitStorageOf(from);
  if (storage.kind !== "path") return storage;
  const top = pathOf(await askGit(["-C", from, ...REV_PARSE, "--show-toplevel"]));
  if (top.kind !== "path") return top;

  const listed = await askGit(["-C", from, "worktree", "list", "--porcelain", "-z"]);
  if (listed.kind !== "printed") return unanswered(listed.reason);
  const trees = parseWorkingTrees(decoded(listed.stdout));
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

const REV_PARSE = ["rev-parse", "--path-format=absolute"];

/** The common git folder of the repository that the folder is in. */
export async function gitStorageOf(folder: string): Promise<PathAnswer | { kind: "none" }> {
  const answer = await askGit(["-C", folder, ...REV_PARSE, "--git-common-dir"]);
  return saidNoRepository(answer) ? { kind: "none" } : pathOf(answer);
}

type GitAnswer =
  | Unanswered
  | { kind: "printed"; stdout: Buffer }
  | { kind: "stopped"; status: number | null; reason: string; stderr: string };

async function askGit(question: string[]): Promise<GitAnswer> {
  const { end, stdout, stderr } = await callGit(question, {
    // Stricter than elsewhere: not even the settings files that somebody named may change the answer.
    environment: cleanGitEnvironment(process.env, []),
    // A folder can lie on a file system of its own below its repository.
    variables: { GIT_DISCOVERY_ACROSS_FILESYSTEM: "1" },
    timeLimitMs: GIT_ANSWER_TIMEOUT_MS,
    stdout: { atMost: GIT_OUTPUT_LIMIT },
    stderr: { atMost: GIT_OUTPUT_LIMIT },
  });
  switch (end.kind) {
    case "not-started":
      // An agent may still run git by its full path, so this is no proof of anything.
      return unanswered(end.code === "ENOENT" ? UNCHECKED_REASONS.gitNotFound : end.error.message);
    case "time-limit":
      return unanswered(`git gave no answer within ${GIT_ANSWER_TIMEOUT_MS / 1000} seconds`);
    case "too-long":
      return unanswered("git's answer was longer than 1 MiB");
  }
  if (end.kind === "exited" && end.code === 0) return { kind: "printed", stdout: stdout.bytes };
  const firstLine = stderr.text
    .split("\n")
    .map((line) => line.trim())
    .find(Boolean);
  return {
    kind: "stopped",
    status: end.kind === "exited" ? end.code : null,
    reason:
      firstLine?.slice(0, 300) ??
      `git stopped with exit code ${end.kind === "exited" ? end.code : end.signal}`,
    stderr: stderr.text,
  };
}

function saidNoRepository(answer: GitAnswer): boolean {
  return (
    answer.kind === "stopped" &&
    answer.status === 128 &&
    answer.stderr.replace(/\r?\n$/, "") === NO_REPOSITORY_DIAGNOSTIC
  );
}

function pathOf(answer: GitAnswer): PathAnswer {
  if (answer.kind !== "printed") return unanswered(answer.reason);
  const text = decoded(answer.stdout);
  const line = text?.endsWith("\n") ? text.slice(0, -1) : "";
  const printed = absolutePath(process.platform === "win32" ? line.replace(/\r$/, "") : line);
  return printed ? { kind: "path", path: printed } : unanswered(UNCHECKED_REASONS.notOnePath);
}

/** A path with a line break in it makes the answer unusable; it is never cut into several paths. */
function absolutePath(value: string): string | undefined {
  return path.isAbsolute(value) && !/[\r\n\0]/.test(value) ? path.normalize(value) : undefined;
}

/** Bytes that aren't valid UTF-8 give no text: reading them would change the path. */
function decoded(bytes: Buffer): string | undefined {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return undefined;
  }
}

interface ListedTree {
  path: string;
  bare: boolean;
}

/** Records of NUL-ended fields, each record closed by an empty one. */
export function parseWorkingTrees(text: string | undefined): ListedTree[] | undefined {
  if (!text?.endsWith("\0")) return undefined;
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
  const answer = await askGit(["-C", storage, `--git-dir=${storage}`, ...get]);
  if (answer.kind === "stopped" && answer.status === 1) return { kind: "unset" };
  if (answer.kind !== "printed") return unanswered(answer.reason);
  const text = decoded(answer.stdout);
  const value = text?.endsWith("\0") ? text.slice(0, -1) : "";
  return value === "" || /[\r\n\0]/.test(value)
    ? unanswered(UNCHECKED_REASONS.notOnePath)
    : { kind: "path", path: path.resolve(storage, value) };
}

/** Whether the working tree's `.git` is that storage, as a folder or as a file that names it. */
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
