/*
 * Checks the requested path, then puts four answers of git about one view of the copy together
 * into a single record. Three of them compare with the base tree, for the summary, the names and
 * the patch. The fourth compares with HEAD: it decides `uncommitted`, and gives changedFiles the
 * untracked files and changed submodules that it adds to the names.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { isJsonObject } from "../../common/lib/json.js";
import type { LaneDiff, LaneDiffFile } from "../../common/verify/laneDiff.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { required } from "../repository/git/answers.js";
import { currentBranch } from "../repository/git/currentBranch.js";
import { isWorkTree } from "../repository/git/isWorkTree.js";
import { nameStatusEntries, type StatusEntry } from "../repository/git/lists.js";
import { GIT_MAX_BUFFER } from "../repository/git/runner.js";
import { CHANGED_SUBMODULE, compareWithHead } from "./copyContent.js";
import { type LaneOrigin, withCopyView } from "./copyView.js";
import { baseTreeOf, changedCopy, normalizeName } from "./worktreeChanges.js";

/** A larger patch is shown cut: nobody reads it here. In characters. */
export const LANE_DIFF_PATCH_CAP = 500 * 1024;

const TEXT = { atMost: GIT_MAX_BUFFER };
/**
 * Git then reports a submodule only if its commit differs, not for edits inside it. Those marked
 * CHANGED_SUBMODULE are added in changedFiles.
 */
const SUBMODULES = "--ignore-submodules=dirty";

/** What an agent changed in its isolated copy, uncommitted and untracked work included. */
export async function computeLaneDiff(
  request: unknown,
  origin: LaneOrigin | null = null,
): Promise<LaneDiff> {
  // The request can be anything. Whatever has no text as its path becomes "", which isn't absolute
  // and is refused below.
  const given = isJsonObject(request) ? request.workspacePath : undefined;
  const workspace = typeof given === "string" ? given : "";
  if (!path.isAbsolute(workspace)) {
    throw new AgentBridgeError(`workspacePath must be an absolute path: ${workspace}`);
  }
  if (!existsSync(workspace)) {
    throw new AgentBridgeError(`workspace does not exist: ${workspace}`);
  }
  if (!required(await isWorkTree(workspace))) {
    throw new AgentBridgeError(`not a git worktree: ${workspace}`);
  }
  const branch = required(await currentBranch(workspace));
  const copy = await changedCopy(workspace, branch, origin);
  const [stat, names, patch, { beyond }] = await withCopyView(copy, async (view) => {
    const { git } = view;
    const baseTree = await baseTreeOf(view, copy);
    // Reads every file once, so that the four questions needn't. It fails when files differ.
    await git(["update-index", "-q", "--refresh"]).catch(() => {});
    return await Promise.all([
      git(["diff", "--stat", SUBMODULES, baseTree], TEXT),
      git(["diff", "--name-status", "-z", SUBMODULES, baseTree]),
      git(["diff", SUBMODULES, baseTree], TEXT),
      compareWithHead(view),
    ]);
  });
  // The digest is made from the whole patch, so two patches that differ only after the cut still
  // have different digests.
  return {
    schemaVersion: "corvane-lane-diff.v1",
    workspace,
    branch,
    base: copy.base,
    stat: stat.trimEnd(),
    files: changedFiles(names, beyond),
    patch: patch.slice(0, LANE_DIFF_PATCH_CAP),
    truncated: patch.length > LANE_DIFF_PATCH_CAP,
    patchSha256: createHash("sha256").update(patch).digest("hex"),
    uncommitted: beyond.length > 0,
  };
}

function changedFiles(nameStatus: string, uncommitted: readonly StatusEntry[]): LaneDiffFile[] {
  const files = new Map<string, LaneDiffFile>();
  const add = (file: LaneDiffFile) => {
    // The first entry for a path wins. Those from the comparison with the base come first, so a
    // submodule that is in both lists keeps the status from there.
    if (file.path !== "" && !files.has(file.path)) files.set(file.path, file);
  };
  for (const { code, paths } of nameStatusEntries(nameStatus)) {
    // Only renames and copies have two paths, the old one first. Git adds a similarity to their
    // code, so `R100` with `B.txt` and `c.txt` becomes status `R` at `c.txt`, from `B.txt`.
    const [first, second] = paths;
    const letter = code.slice(0, 1);
    if (second === undefined) add({ path: normalizeName(first), status: letter });
    else add({ path: normalizeName(second), status: letter, from: normalizeName(first) });
  }
  for (const { code, name } of uncommitted) {
    if (code === "??") add({ path: normalizeName(name), status: code });
    if (code === CHANGED_SUBMODULE) add({ path: normalizeName(name), status: "M" });
  }
  // Without sorting, untracked files would stand after all others.
  const { compare } = new Intl.Collator();
  return [...files.values()].sort((one, other) => compare(one.path, other.path));
}
