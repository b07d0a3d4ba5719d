import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdtemp, rm, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { isJsonObject } from "../../common/json.js";
import type { LaneDiff, LaneDiffFile } from "../../common/laneDiff.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { AgentBridgeError, OBSERVE_MAX_BUFFER, runGit } from "./bridgeGit.js";
import {
  currentBranch,
  emptyTree,
  nameStatusEntries,
  normalizeName,
  resolveBase,
  STATUS_LIST,
  statusEntries,
} from "./worktreeChanges.js";

/** A larger patch is shown cut: nobody reads it here. In characters. */
export const LANE_DIFF_PATCH_CAP = 500 * 1024;

/** Settings and attributes that an agent can write must not change what the reviewer sees. */
const AS_IT_IS = ["--no-color", "--no-ext-diff", "--no-textconv"];
const SUBMODULES = "--ignore-submodules=untracked";

/** What an agent changed in its isolated copy, uncommitted and untracked work included. */
export async function computeLaneDiff(
  request: unknown,
  laneStart: string | null = null,
): Promise<LaneDiff> {
  const given = isJsonObject(request) ? request.workspacePath : undefined;
  const workspace = typeof given === "string" ? given : "";
  if (!path.isAbsolute(workspace)) {
    throw new AgentBridgeError(`workspacePath must be an absolute path: ${workspace}`);
  }
  if (!existsSync(workspace)) {
    throw new AgentBridgeError(`workspace does not exist: ${workspace}`);
  }
  if ((await runGit(workspace, ["rev-parse", "--is-inside-work-tree"])).trim() !== "true") {
    throw new AgentBridgeError(`not a git worktree: ${workspace}`);
  }
  const branch = await currentBranch(workspace);
  const base = await resolveBase(workspace, branch, laneStart);
  const from = base ?? (await emptyTree(workspace));

  const [stat, names, patch, status] = await withIndexCopy(workspace, (variables) =>
    Promise.all([
      runGit(workspace, ["diff", "--stat", ...AS_IT_IS, SUBMODULES, from], { variables }),
      runGit(workspace, ["diff", "--name-status", "-z", SUBMODULES, from], {
        variables,
        atMost: OBSERVE_MAX_BUFFER,
      }),
      runGit(workspace, ["diff", ...AS_IT_IS, SUBMODULES, from], { variables }),
      runGit(workspace, STATUS_LIST, { atMost: OBSERVE_MAX_BUFFER }),
    ]),
  );
  return {
    schemaVersion: "corvane-lane-diff.v1",
    workspace,
    branch,
    base,
    stat: stat.trimEnd(),
    files: changedFiles(names, status),
    patch: patch.slice(0, LANE_DIFF_PATCH_CAP),
    truncated: patch.length > LANE_DIFF_PATCH_CAP,
    patchSha256: createHash("sha256").update(patch).digest("hex"),
    uncommitted: status !== "",
  };
}

/**
 * `git diff` takes the lock of the index to store what it learnt, and an agent's own git would fail
 * meanwhile. So it reads a copy.
 */
async function withIndexCopy<T>(
  workspace: string,
  work: (variables: Record<string, string>) => Promise<T>,
): Promise<T> {
  const gitFolder = (await runGit(workspace, ["rev-parse", "--absolute-git-dir"])).trim();
  const folder = await mkdtemp(path.join(tmpdir(), "ostrand-index-"));
  try {
    const copy = path.join(folder, "index");
    await copyIndex(path.join(gitFolder, "index"), copy);
    return await work({ GIT_INDEX_FILE: copy });
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function copyIndex(index: string, copy: string): Promise<void> {
  try {
    const { mtimeMs } = await stat(index);
    await writeFile(copy, await readRegularFile(index));
    // Git reads a file again unless the index is newer. With a time of its own, the copy would hide
    // every edit that came in the second in which the index was written.
    const writtenAt = Math.floor(mtimeMs / 1000);
    await utimes(copy, writtenAt, writtenAt);
  } catch (error) {
    // A repository in which nothing was ever added has no index.
    if (!isMissing(error)) throw error;
  }
}

function changedFiles(nameStatus: string, status: string): LaneDiffFile[] {
  const files = new Map<string, LaneDiffFile>();
  const add = (file: LaneDiffFile) => {
    if (file.path !== "" && !files.has(file.path)) files.set(file.path, file);
  };
  for (const { code, paths } of nameStatusEntries(nameStatus)) {
    const [first, second] = paths;
    const letter = code.slice(0, 1);
    if (second === undefined) add({ path: normalizeName(first), status: letter });
    else add({ path: normalizeName(second), status: letter, from: normalizeName(first) });
  }
  for (const { code, name } of statusEntries(status)) {
    if (code === "??") add({ path: normalizeName(name), status: code });
  }
  const { compare } = new Intl.Collator();
  return [...files.values()].sort((one, other) => compare(one.path, other.path));
}
