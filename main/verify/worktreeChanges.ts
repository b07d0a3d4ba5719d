import { realpath } from "node:fs/promises";
import path from "node:path";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { orNull, required } from "../repository/git/answers.js";
import { commitAt, headCommit } from "../repository/git/headCommit.js";
import {
  indexInfo,
  type NameStatusEntry,
  nameStatusEntries,
  rawEntries,
  type StatusEntry,
} from "../repository/git/lists.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { upstreamBranch } from "../repository/git/upstreamBranch.js";
import { compareWithHead } from "./copyContent.js";
import { type CopyAtCommit, type CopyView, type LaneOrigin, withCopyView } from "./copyView.js";

/**
 * What changed in an isolated copy since its branch began. The companion program judges scope from
 * the same lists by the same rules.
 */

export interface ObservedChanges {
  /** Every changed name, both names of a rename included, sorted by code unit. */
  files: string[];
  /** How many files changed; a renamed one counts once. */
  count: number;
}

/** Git's id of the empty tree, against which every tracked file counts as added. */
const EMPTY_TREE = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
const EMPTY_TREE_SHA256 = "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321";

const DEFAULT_BRANCH_CANDIDATES = ["main", "master", "origin/HEAD", "origin/main", "origin/master"];

/** What is compared to tell the changes of a copy. */
export interface ChangedCopy extends CopyAtCommit {
  /** The commit from which its changes count; null when it can't be found. */
  base: string | null;
}

export async function changedCopy(
  folder: string,
  branch: string,
  origin: LaneOrigin | null,
): Promise<ChangedCopy> {
  const commit = required(await headCommit(folder));
  // An agent can move every branch, so the record decides wherever it names the lane's first commit.
  const base = origin?.commit
    ? orNull(await mergeBase(await repositoryOfCopy(await realpath(folder)), commit, origin.commit))
    : await branchingPoint(folder, branch);
  return { folder, commit, origin, base };
}

/** The commit where the copy's branch seems to have left another. */
async function branchingPoint(folder: string, branch: string): Promise<string | null> {
  const tracked = orNull(await upstreamBranch(folder));
  const base = tracked ? orNull(await mergeBase(folder, "HEAD", tracked)) : null;
  if (base !== null) return base;
  for (const candidate of DEFAULT_BRANCH_CANDIDATES) {
    if (candidate === branch) continue;
    if (!(await commitAt(folder, candidate)).ok) continue;
    const found = orNull(await mergeBase(folder, "HEAD", candidate));
    if (found !== null) return found;
  }
  return null;
}

/** What the files of a copy are compared with. */
export async function baseTreeOf(view: CopyView, { base, commit }: ChangedCopy): Promise<string> {
  if (base !== null) return view.origin?.commit ? await withOperatorsWork(view, base) : base;
  return commit.length === EMPTY_TREE_SHA256.length ? EMPTY_TREE_SHA256 : EMPTY_TREE;
}

/**
 * A lane may have taken in the operator's newer work, or he the lane's. So a file counts as unchanged
 * when it is the same in the operator's last commit and in his own folder, where no agent writes.
 */
async function withOperatorsWork({ git, top, own }: CopyView, base: string): Promise<string> {
  const repository = await repositoryOfCopy(top);
  const latest = repository === top ? base : required(await headCommit(repository));
  const shared =
    latest === base
      ? base
      : orNull(await mergeBase(repository, latest, required(await headCommit(top))));
  if (shared === base) return base;

  const there = { GIT_WORK_TREE: repository, GIT_INDEX_FILE: path.join(own, "operator.index") };
  await git(["read-tree", latest], { variables: there });
  const compare = ["diff", "--name-only", "-z", "--no-renames", "HEAD"];
  const differing = new Set((await git(compare, { variables: there })).split("\0"));
  const changed = await git(["diff", "--raw", "-z", "--no-renames", "--no-abbrev", base, "HEAD"]);
  const known = rawEntries(changed).filter(({ name }) => !differing.has(name));
  if (known.length === 0) return base;
  const variables = { GIT_INDEX_FILE: path.join(own, "base.index") };
  await git(["read-tree", base], { variables });
  await git(["update-index", "-z", "--index-info"], { variables, input: indexInfo(known) });
  return (await git(["write-tree"], { variables })).trim();
}

export async function observeChanges(copy: ChangedCopy): Promise<ObservedChanges> {
  return await withCopyView(copy, async (view) => {
    const baseTree = await baseTreeOf(view, copy);
    const list = ["diff", "--name-status", "-z", "--ignore-submodules=none", baseTree, "HEAD"];
    return readChanges(
      nameStatusEntries(await view.git(list)),
      (await compareWithHead(view)).beyond,
    );
  });
}

/** A name as patterns and lists see it. Blanks at its ends belong to it. */
export function normalizeName(name: string): string {
  const slashed = name.includes("\\") ? name.replaceAll("\\", "/") : name;
  let start = 0;
  while (slashed.startsWith("./", start)) start += 2;
  while (slashed[start] === "/") start += 1;
  return slashed.slice(start);
}

/** The operator's own files, which never count as an agent's. */
function isControlPlane(name: string): boolean {
  return name === ".corvane" || name.startsWith(".corvane/");
}

// Working out the changes

const COMMITTED = 0;
const INDEX = 1;
const WORK_TREE = 2;

/** Where a name's file went, if anywhere. Few names have one. */
interface Moves {
  renamed: { at: number; to: string } | null;
  copies: string[];
}

interface History {
  /** The last stage (committed, index, work tree) at which each name changed in its own right. */
  changedAt: Map<string, number>;
  moves: Map<string, Moves>;
}

export function readChanges(
  committed: readonly NameStatusEntry[],
  uncommitted: readonly StatusEntry[],
): ObservedChanges {
  const changedAt = new Map<string, number>();
  const moves = new Map<string, Moves>();
  // There can be a hundred thousand of them, and their history matters only beside a move.
  const untracked: string[] = [];
  const changed = (name: string, stage: number) => {
    if (stage > (changedAt.get(name) ?? -1)) changedAt.set(name, stage);
  };
  const moved = (from: string, to: string, letter: string | undefined, stage: number) => {
    changed(to, stage);
    const known = moves.get(from) ?? { renamed: null, copies: [] };
    moves.set(from, known);
    if (letter === "C") known.copies.push(to);
    else if (stage >= (known.renamed?.at ?? -1)) known.renamed = { at: stage, to };
  };

  for (const { code, paths } of committed) {
    const [first, second] = paths;
    if (second === undefined) changed(normalizeName(first), COMMITTED);
    else moved(normalizeName(first), normalizeName(second), code[0], COMMITTED);
  }
  for (const { code, name: written, source } of uncommitted) {
    const name = normalizeName(written);
    if (code === "??") {
      untracked.push(name);
      continue;
    }
    const [x = " ", y = " "] = code;
    if (source !== null) {
      const staged = x === "R" || x === "C";
      moved(normalizeName(source), name, staged ? x : y, staged ? INDEX : WORK_TREE);
    }
    if (!" RC".includes(x)) changed(name, INDEX);
    if (!" RC".includes(y)) changed(name, WORK_TREE);
  }

  const names = [...changedAt.keys(), ...moves.keys(), ...untracked]
    .filter((name) => name !== "" && !isControlPlane(name))
    .sort();
  const files = names.filter((name, index) => name !== names[index - 1]);
  if (moves.size === 0) return { files, count: files.length };
  for (const name of untracked) changed(name, WORK_TREE);
  const listed = new Set(files);
  const finalNames = files.map((name) => finalName(name, { changedAt, moves }, listed));
  return { files, count: new Set(finalNames).size };
}

/** The name under which a file is counted: the last one it got, as far as that is listed. */
function finalName(start: string, history: History, listed: ReadonlySet<string>): string {
  let name = nextName(start, history);
  if (name === undefined) return start;
  const visited = new Set([start]);
  let last = start;
  while (name !== undefined && !visited.has(name)) {
    visited.add(name);
    if (listed.has(name)) last = name;
    name = nextName(name, history);
  }
  return last;
}

function nextName(name: string, { changedAt, moves }: History): string | undefined {
  const { renamed, copies } = moves.get(name) ?? {};
  const changed = changedAt.get(name) ?? -1;
  if (renamed) return renamed.at > changed ? renamed.to : undefined;
  // The source of a copy, itself unchanged.
  return changed === -1 ? copies?.toSorted()[0] : undefined;
}
