import { writeFile } from "node:fs/promises";
import path from "node:path";
import { isPlainInShell } from "../../common/repository/copyPlaces.js";
import type { ReplacedStart } from "../../common/verify/laneDiff.js";
import { readCheckoutAsNoted } from "../copies/checkoutSettings.js";
import {
  BYTES,
  type CommitView,
  type CopyAtCommit,
  gitAt,
  withPackedCommit,
} from "../copies/copyView.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { orNull, required } from "../repository/git/answers.js";
import { checkedOut } from "../repository/git/checkedOut.js";
import { containsCommit } from "../repository/git/containsCommit.js";
import {
  type ChangedEntry,
  indexInfo,
  type NameStatusEntry,
  nameStatusEntries,
  namesIn,
  rawEntries,
  utf8Name,
} from "../repository/git/lists.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { takeIntoPacks } from "../repository/git/packs.js";
import { OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { type TrialMerge, trialMerge } from "../repository/git/trialMerge.js";
import { requireCommitted, requireHistory } from "../repository/git/trueObjects.js";
import { commitBeforeMove } from "./movedBranch.js";

/**
 * What merging a lane's commit would change in the branch that the operator has checked out. The
 * lane's diff, the scope policy, the record of its checks and the merge itself all use it.
 */
export interface MergePreview {
  /** The operator's branch; `HEAD` when none is checked out. Null when the work isn't in a copy. */
  into: string | null;
  /**
   * The branch's last commit. Null when it has none, so that the lane's whole commit counts as
   * changed.
   */
  onto: string | null;
  /** The newest commit that both sides have in common, if any. */
  shared: string | null;
  /** The state in which the lane began: a commit or a tree. Null when it isn't known. */
  start: string | null;
  /** The content of the branch before and after the merge: a commit or a tree. */
  before: string;
  after: string;
  changes: NameStatusEntry[];
  /** Files that git can't merge because both sides changed the same lines. */
  conflicts: string[];
  /**
   * Files that the lane and the branch have in common, but that the operator's folder may never have
   * had. Either he has staged an edit, or an agent moved his branch. They count as changed.
   */
  differing: string[];
  /** The commit at which his branch was before it was moved to the lane's work, or null. */
  movedFrom: string | null;
  /** Why the two have no commit in common, if it is known. Then these are the lane's own changes. */
  replacedStart: ReplacedStart | null;
}

/**
 * Refuses what an agent has replaced. If `mergesIn` names a repository, git's own merge will read the
 * same there.
 */
export async function previewMerge(
  view: CommitView,
  { mergesIn }: { mergesIn?: string } = {},
): Promise<MergePreview> {
  const { commit, repository } = view;
  const head = repository === null ? null : required(await checkedOut(repository));
  if (repository === null || head === null || head.commit === null) {
    const [into, before] = [head?.branch ?? null, EMPTY_TREES[commit.length] ?? ""];
    const changes = await changesBetween(view, before, commit);
    const nothing = { onto: null, shared: null, start: null, movedFrom: null, replacedStart: null };
    const changed = { before, after: commit, changes, conflicts: [], differing: [] };
    return { ...nothing, into, ...changed };
  }
  const { branch: into, commit: onto } = head;
  await requireCommitted(repository, onto);
  const shared = orNull(await mergeBase(view.top, commit, onto, view.optionsAt(view.top)));
  if (shared !== commit) await requireHistory(repository, commit, shared);
  if (shared === null) return await previewApart(view, repository, { into, onto });
  // A branch without commits of its own gets exactly what the lane's commit contains.
  const { tree, conflicts } =
    shared === onto
      ? { tree: commit, conflicts: [] }
      : await tryMerge(view, repository, into, onto);
  if (mergesIn !== undefined && conflicts.length === 0) {
    await takeIntoPacks(mergesIn, path.join(view.own, "objects"));
  }
  const start = await startOfLane(view, onto, shared);
  const { before, differing } = await withoutUnseenWork(view, repository, onto, start);
  const changes = await changesBetween(view, before, tree);
  const names = new Set(changes.flatMap(({ paths }) => paths));
  // For a binary file with a conflict, the merged tree contains the operator's version.
  const kept = conflicts.filter((name) => !names.has(name));
  changes.push(...kept.map((name): NameStatusEntry => ({ code: "M", paths: [name] })));
  const movedFrom = differing.length > 0 ? await commitBeforeMove(repository, into, commit) : null;
  const history = { into, onto, shared, start, movedFrom, replacedStart: null };
  return { ...history, before, after: tree, changes, conflicts, differing };
}

/** Git merges no branches without a common commit, so their differences are no conflicts. */
async function previewApart(
  view: CommitView,
  repository: string,
  { into, onto }: { into: string; onto: string },
): Promise<MergePreview> {
  const { commit, origin } = view;
  const begun = origin?.commit ?? null;
  const holdsStart = async (branch: string) =>
    begun !== null && (await containsCommit(repository, branch, begun).catch(() => false));
  const rebase = `rebase --onto ${into !== "HEAD" && isPlainInShell(into) ? into : onto} ${begun}`;
  const replacedStart: ReplacedStart | null = (await holdsStart(commit))
    ? { by: "operator", commands: [rebase] }
    : (await holdsStart(onto))
      ? // The agent's last message stays.
        { by: "agent", commands: [`reset --soft ${begun}`, "commit --reuse-message=ORIG_HEAD"] }
      : null;
  const start = (replacedStart && begun) ?? EMPTY_TREES[commit.length] ?? "";
  const changes = await changesBetween(view, start, commit);
  const history = { into, onto, shared: null, start, movedFrom: null, replacedStart };
  return { ...history, before: start, after: commit, changes, conflicts: [], differing: [] };
}

async function tryMerge(
  view: CommitView,
  repository: string,
  into: string,
  onto: string,
): Promise<TrialMerge> {
  const { commit, top, origin } = view;
  const { merging, mergeDrivers } = await readCheckoutAsNoted(top, origin?.checkout);
  const settings = { ...merging, ...mergeDrivers };
  // Git reads merge attributes from the current folder.
  const options = { ...view.optionsAt(repository), settings };
  // Git writes these names at the two sides of each conflict.
  const [ours, theirs] = [`yours/${into}`, "the/agents"];
  const refs = `${onto} refs/${ours}\n${commit} refs/${theirs}\n`;
  await writeFile(path.join(view.own, "packed-refs"), refs);
  const trial = await trialMerge(repository, ours, theirs, options);
  if (!trial.ok && /^fatal: unable to read /m.test(trial.said)) {
    const fetching = `git merge-tree ${into === "HEAD" ? onto : into} ${commit}`;
    throw new AgentBridgeError(
      `the repository lacks a file that this merge needs. If it was cloned in part, run “${fetching}” in it once, which fetches the file, then try again.`,
    );
  }
  return required(trial);
}

/** Goes on after a conflict, without an editor. Git's arguments. */
export const REBASE_ON = "-c core.editor=true rebase --continue";

export interface MergeConflict {
  /** The operator's branch, or his commit when none is checked out. */
  into: string;
  files: string[];
  /** The two have no commit in common. */
  replacedStart: ReplacedStart | null;
}

/** Null when a copy's commit can be merged, as far as git can tell. */
export async function conflictOfCopy(copy: CopyAtCommit): Promise<MergeConflict | null> {
  const preview = await withPackedCommit(copy, previewMerge).catch(() => null);
  if (!preview?.into || !preview.onto) return null;
  const { conflicts: files, replacedStart } = preview;
  if (files.length === 0 && !replacedStart) return null;
  const into = preview.into === "HEAD" ? preview.onto : preview.into;
  return { into, files, replacedStart };
}

/** The id of git's empty tree, by the length of the repository's ids. */
const EMPTY_TREES: Partial<Record<number, string>> = {
  40: "4b825dc642cb6eb9a060e54bf8d69288fbee4904",
  64: "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321",
};

export async function changesBetween(
  view: CommitView,
  before: string,
  after: string,
): Promise<NameStatusEntry[]> {
  const list = ["diff", "--name-status", "-z", "--ignore-submodules=none", before, after];
  return nameStatusEntries(await gitAt(view, view.top)(list));
}

/**
 * What differs between two commits or trees. Each character of a name stands for one byte, since
 * names needn't be UTF-8.
 */
export async function entriesBetween(
  view: CommitView,
  from: string,
  to: string,
): Promise<ChangedEntry[]> {
  const list = ["diff", "--raw", "-z", "--no-renames", "--no-abbrev", from, to];
  return rawEntries(await gitAt(view, view.top)(list, BYTES));
}

/**
 * The newest commit that the lane shares with its recorded start, or an empty tree if there is none.
 * Null when the start isn't known.
 */
async function startOfLane(
  view: CommitView,
  onto: string,
  shared: string | null,
): Promise<string | null> {
  const { commit, origin, top } = view;
  if (!origin?.commit) return null;
  const beginning =
    origin.commit === onto
      ? shared
      : orNull(await mergeBase(top, commit, origin.commit, view.optionsAt(top)));
  return beginning ?? EMPTY_TREES[commit.length] ?? "";
}

/**
 * An agent can move the operator's branch to its own work, after which a merge would seem to change
 * nothing. So files that the branch shares with the lane count as the operator's only if his index
 * lists them too, and his folder no longer has them as they were at the start of the lane. He may have
 * edited them again since he committed them. All others are compared with that state.
 */
async function withoutUnseenWork(
  view: CommitView,
  repository: string,
  onto: string,
  start: string | null,
): Promise<Pick<MergePreview, "before" | "differing">> {
  const { commit, own } = view;
  const unchanged = { before: onto, differing: [] };
  // At its start, the branch hasn't moved.
  if (start === null || start === onto) return unchanged;
  const apart = new Set((await entriesBetween(view, onto, commit)).map(({ name }) => name));
  const alike = (await entriesBetween(view, start, commit)).filter(({ name }) => !apart.has(name));
  if (alike.length === 0) return unchanged;
  const options = { ...BYTES, atMost: OBSERVE_MAX_BUFFER };
  const namesOf = async (...compare: string[]) =>
    new Set(namesIn(await runGit(repository, [...compare, "--name-only", "-z"], options)));
  const [otherwise, sinceStart] = await Promise.all([
    namesOf("diff-index", "--cached", commit),
    // After "git reset", his index lists also what his folder has never had.
    namesOf("diff", "--no-renames", "--ignore-submodules=dirty", start),
  ]);
  const differing = alike.flatMap(({ name }) =>
    otherwise.has(name) || !sinceStart.has(name) ? name : [],
  );
  if (differing.length === 0) return unchanged;

  const names = new Set(differing);
  const asBefore = (await entriesBetween(view, commit, start)).filter(({ name }) =>
    names.has(name),
  );
  const git = gitAt(view, view.top);
  const variables = { GIT_INDEX_FILE: path.join(own, "before.index") };
  await git(["read-tree", onto], { variables });
  const put = ["update-index", "--replace", "-z", "--index-info"];
  await git(put, { variables, input: indexInfo(asBefore), ...BYTES });
  const before = (await git(["write-tree"], { variables })).trim();
  return { before, differing: differing.map(utf8Name) };
}
