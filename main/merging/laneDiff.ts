import { existsSync } from "node:fs";
import path from "node:path";
import { membersOf, textOrEmpty } from "../../common/lib/json.js";
import { isNewFile, type LaneDiff, type LaneDiffFile } from "../../common/verify/laneDiff.js";
import { type CopyContent, compareWithHead, isUnpushed } from "../copies/copyContent.js";
import { type CopyView, type LaneOrigin, withCopyView } from "../copies/copyView.js";
import { inWholeFolders } from "../copies/folderNames.js";
import { ignoredNames } from "../copies/ignoreLists.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { required } from "../repository/git/answers.js";
import { checkedOut, requiredCommit } from "../repository/git/checkedOut.js";
import type { NameStatusEntry, StatusEntry } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";
import { normalizeName } from "./copyChanges.js";
import { foreignCommits, undoneFiles } from "./laneHistory.js";
import { changesBetween, type MergePreview, previewMerge } from "./mergePreview.js";
import { cutPatch } from "./patchCut.js";

/** The limit for a patch, in characters. Nobody reads more than that here. */
export const LANE_DIFF_PATCH_CAP = 500 * 1024;

/**
 * What merging an isolated copy would change in the operator's branch or, with a conflict, what its
 * agent has changed. And what the copy contains beyond its commit.
 */
export async function computeLaneDiff(
  request: unknown,
  origin: LaneOrigin | null = null,
): Promise<LaneDiff> {
  const workspace = textOrEmpty(membersOf(request).workspacePath);
  if (!path.isAbsolute(workspace)) {
    throw new AgentBridgeError(`workspacePath must be an absolute path: ${workspace}`);
  }
  if (!existsSync(workspace)) {
    throw new AgentBridgeError(`workspace does not exist: ${workspace}`);
  }
  const head = required(await checkedOut(workspace));
  if (!head.isWorkTree) throw new AgentBridgeError(`not a git worktree: ${workspace}`);
  const commit = requiredCommit(head, workspace);
  return await withCopyView({ folder: workspace, commit, origin }, async (view) => {
    const { git } = view;
    const merge = await previewMerge(view);
    const { into, onto, conflicts, differing, movedFrom, replacedStart } = merge;
    const { base, before, after, changes } = await shownChanges(view, merge);
    const content = await compareWithHead(view);
    const { beyond } = content;
    const diffs = [["--ignore-submodules=none", before, after]];
    if (beyond.some(({ code }) => code !== "??")) {
      const others = content.byChecks.map(({ name }) => `:(exclude,literal)${name}`);
      diffs.push([...UNCOMMITTED, "HEAD", "--", ...others]);
    }
    const stats: string[] = [];
    const patch = cutPatch(LANE_DIFF_PATCH_CAP);
    let isWhole = true;
    // The names are already known and stay valid even if git can't finish the patch.
    try {
      for (const diff of diffs) {
        stats.push(await git(["diff", "--stat", `--stat-count=${STAT_FILES}`, ...diff]));
        for (const part of ALTERED_BEFORE_NEW) {
          await git(["diff", part, ...diff], { onStdout: patch.add });
        }
      }
    } catch {
      isWhole = false;
    }
    const shown = patch.end();
    const uncommittedFiles = beyond.map(({ name }) => normalizeName(name));
    return {
      schemaVersion: "corvane-lane-diff.v1",
      workspace,
      branch: head.branch,
      commit,
      into,
      madeOn: origin?.madeOn,
      base,
      onto,
      stat: stats.join("").trimEnd(),
      files: changedFiles(changes, beyond),
      bringsNothing: merge.changes.length === 0,
      conflicts: conflicts.map(normalizeName),
      differing: differing.map(normalizeName),
      movedFrom,
      ...(replacedStart && { replacedStart }),
      undone: (await undoneFiles(view, merge)).map(normalizeName),
      foreign:
        into !== null && view.repository !== null
          ? await foreignCommits(view.repository, into, commit)
          : { upstream: null, branches: [] },
      patch: shown.text,
      truncated: shown.isCut || !isWhole,
      patchSha256: isWhole ? shown.sha256 : null,
      uncommitted: beyond.length > 0,
      uncommittedFiles,
      toLeaveOut: beyond.length > 0 ? await namesToLeaveOut(view, content) : [],
      unpushed: beyond.every(isUnpushed) ? uncommittedFiles : [],
    };
  });
}

/**
 * With a conflict, the merged files mix both sides, so the lane's own changes are shown. Not if an
 * agent may have moved the operator's branch: then the two also share work that he hasn't seen.
 */
async function shownChanges(view: CopyView, merge: MergePreview) {
  const { onto, shared, conflicts, differing } = merge;
  if (shared === null || conflicts.length === 0 || differing.length > 0) {
    return { ...merge, base: onto };
  }
  const changes = await changesBetween(view, shared, view.commit);
  // The branch already has some of it, for example after a squash on a server.
  if (merge.changes.length < changes.length) return { ...merge, base: onto };
  return { base: shared, before: shared, after: view.commit, changes };
}

/** What only tools and the checks made, and a `.env`, unless git ignores it anyway. */
async function namesToLeaveOut(
  { top, tracked }: CopyView,
  { beyond, byChecks, secrets, madeByTools }: CopyContent,
): Promise<string[]> {
  const made = [...madeByTools, ...secrets, ...byChecks.map(({ name }) => name)];
  const work = [...tracked, ...beyond].map(({ name }) => name);
  const names = inWholeFolders(made, work);
  const ignored = await ignoredNames((...ask) => runGit(top, ...ask), names);
  return names.filter((name) => !ignored.has(name));
}

/** Prefixes that distinguish uncommitted changes from those that a merge would bring. */
const UNCOMMITTED = [
  "--src-prefix=committed/",
  "--dst-prefix=uncommitted/",
  "--ignore-submodules=dirty",
];

/** Thousands of new files would otherwise push the few changed ones out of the patch. */
const ALTERED_BEFORE_NEW = ["--diff-filter=a", "--diff-filter=A"];

/** The overview has one line for each file. */
const STAT_FILES = 1000;

function changedFiles(
  merged: readonly NameStatusEntry[],
  uncommitted: readonly StatusEntry[],
): LaneDiffFile[] {
  const files = new Map<string, LaneDiffFile>();
  const add = (name: string, status: string, from?: string | null) => {
    const place = normalizeName(name);
    if (place === "" || files.has(place)) return;
    files.set(place, { path: place, status, ...(from && { from: normalizeName(from) }) });
  };
  for (const { code, paths } of merged) {
    const [first, second] = paths;
    if (second === undefined) add(first, code.slice(0, 1));
    else add(second, code.slice(0, 1), first);
  }
  for (const { code, name, source } of uncommitted) {
    const [letter = "M"] = code.trim().toUpperCase();
    add(name, code === "??" ? code : letter, source);
  }
  const { compare } = new Intl.Collator();
  return [...files.values()].sort(
    (one, other) =>
      Number(isNewFile(one)) - Number(isNewFile(other)) || compare(one.path, other.path),
  );
}
