import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { membersOf, textOrAbsent } from "../../common/lib/json.js";
import { requireString } from "../../common/lib/signalText.js";
import { isPlainInShell } from "../../common/repository/copyPlaces.js";
import type { GitFolderLook } from "../../common/repository/gitFolderLook.js";
import { quotedForShell } from "../../common/repository/toldCommand.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { orNull } from "../repository/git/answers.js";
import { containsCommit } from "../repository/git/containsCommit.js";
import { gitFoldersOf, linkedWorktrees } from "../repository/git/folders.js";
import { commitAt, headCommit } from "../repository/git/headCommit.js";

/**
 * An agent may write in the git folder of its copy, where its branch lies, and where that branch's log
 * does. Git follows a link there, also out of the repository, and waits at a named pipe. In its
 * sandbox, the agent gains nothing by that, but the operator's own git would write for it.
 */
export async function lookAtGitFolder(request: unknown): Promise<GitFolderLook> {
  const folder = requireString(membersOf(request).folder, "folder");
  const branch = textOrAbsent(membersOf(request).branch) || undefined;
  const git = await gitFoldersOf(folder).catch(() => null);
  // Agents write nothing in the git folder of the operator's repository.
  if (git === null || git.own === git.common) return { problem: null, leadBack: null };
  const head = path.join(git.own, "HEAD");
  const odd = (await isOdd(head, "file")) ? head : await oddEntryIn(git.own);
  if (odd !== null) return { problem: problemWith(odd, branch), leadBack: null };

  const [, current] = /^ref: refs\/heads\/(.+)\n?$/.exec(await readRegularFile(head, "utf8")) ?? [];
  for (const name of new Set([current, branch])) {
    const inTheWay = name === undefined ? null : await oddEntryOf(name, git.common);
    if (inTheWay !== null) return { problem: problemWith(inTheWay, branch), leadBack: null };
  }
  const isAside = branch !== undefined && branch !== current && isPlainInShell(branch);
  return { problem: null, leadBack: isAside ? await wayBack(folder, branch) : null };
}

/** Git reads the `HEAD` of every copy when it makes a new one. */
export async function requirePlainHeads(repository: string): Promise<void> {
  for (const { own } of await linkedWorktrees(repository)) {
    const head = path.join(own, "HEAD");
    if (await isOdd(head, "file")) throw new AgentBridgeError(problemWith(head));
  }
}

/** The socket of git's file watcher. */
const WATCHER = "fsmonitor--daemon.ipc";

/** Anything but files and folders. Submodules have git folders of their own. */
async function oddEntryIn(folder: string): Promise<string | null> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const place = path.join(folder, entry.name);
    const isWatcher = entry.isSocket() && entry.name === WATCHER;
    if (!entry.isFile() && !entry.isDirectory() && !isWatcher) return place;
    const inner = entry.isDirectory() && entry.name !== "modules" ? await oddEntryIn(place) : null;
    if (inner !== null) return inner;
  }
  return null;
}

/** The same on the way to a branch and to its log. */
async function oddEntryOf(branch: string, common: string): Promise<string | null> {
  const parts = branch.split("/");
  for (const top of ["refs/heads", "logs/refs/heads"]) {
    for (let count = 1; count <= parts.length; count += 1) {
      const place = path.join(common, top, ...parts.slice(0, count));
      if (await isOdd(place, count === parts.length ? "file" : "folder")) return place;
    }
  }
  return null;
}

async function isOdd(place: string, expected: "file" | "folder"): Promise<boolean> {
  try {
    const status = await lstat(place);
    return !(expected === "file" ? status.isFile() : status.isDirectory());
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

function problemWith(place: string, branch?: string): string {
  const quoted = quotedForShell(place);
  const remove = quoted === null ? `Delete it` : `Delete it with “rm -r ${quoted}”`;
  const isHead = path.basename(place) === "HEAD" && path.basename(path.dirname(place)) !== "logs";
  const name = branch ?? "its branch";
  const renew = isHead ? `, and put a file there with the line “ref: refs/heads/${name}”` : "";
  return `An agent has left something at ${place} that is no plain file of git's. Git would follow it out of the repository, or wait for it forever. ${remove}${renew}, then try again.`;
}

async function wayBack(folder: string, branch: string): Promise<string> {
  const head = orNull(await headCommit(folder));
  const isBefore = head !== null && (await isBehind(folder, branch, head));
  return isBefore ? `checkout -B ${branch}` : `checkout ${branch}`;
}

/** Whether a branch can be moved to a commit without losing any of its own. */
export async function isBehind(folder: string, branch: string, commit: string): Promise<boolean> {
  const tip = orNull(await commitAt(folder, `refs/heads/${branch}`));
  if (!isPlainInShell(branch) || tip === commit) return false;
  return tip === null || (await containsCommit(folder, commit, tip).catch(() => false));
}
