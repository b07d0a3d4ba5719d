import { compareWithHead } from "../copies/copyContent.js";
import { type CopyAtCommit, withCopyView } from "../copies/copyView.js";
import type { NameStatusEntry, StatusEntry } from "../repository/git/lists.js";
import { type MergePreview, previewMerge } from "./mergePreview.js";

/**
 * Lists the files of the operator's branch that an isolated copy would change, both through a merge
 * of its commit and through its uncommitted changes.
 */

interface ObservedChanges {
  /** Every changed name, including both names of a renamed file, sorted by code unit. */
  files: string[];
  /** The number of changed files. A renamed file counts once. */
  count: number;
}

export interface CopyChanges extends ObservedChanges {
  merge: MergePreview;
}

export async function observeChanges(copy: CopyAtCommit): Promise<CopyChanges> {
  return await withCopyView(copy, async (view) => {
    const merge = await previewMerge(view);
    const { beyond } = await compareWithHead(view);
    return { ...readChanges(merge.changes, beyond), merge };
  });
}

/** Converts a name to the form that patterns match. Blanks at its ends are kept. */
export function normalizeName(name: string): string {
  const slashed = name.includes("\\") ? name.replaceAll("\\", "/") : name;
  let start = 0;
  while (slashed.startsWith("./", start)) start += 2;
  while (slashed[start] === "/") start += 1;
  return slashed.slice(start);
}

/** Files that belong to the operator and never count as the agent's work. */
function isControlPlane(name: string): boolean {
  return name === ".corvane" || name.startsWith(".corvane/");
}

// Working out the changes

const COMMITTED = 0;
const INDEX = 1;
const WORK_TREE = 2;

/** Where a file was moved or copied to. Few files have an entry. */
interface Moves {
  renamed: { at: number; to: string } | null;
  copies: string[];
}

interface History {
  /** The last stage (committed, index, work tree) at which each file itself changed. */
  changedAt: Map<string, number>;
  moves: Map<string, Moves>;
}

export function readChanges(
  committed: readonly NameStatusEntry[],
  uncommitted: readonly StatusEntry[],
): ObservedChanges {
  const changedAt = new Map<string, number>();
  const moves = new Map<string, Moves>();
  // There can be a hundred thousand untracked files, so their history is kept only if something was
  // moved.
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

/** The name under which a file is counted, which is the last listed one that it got. */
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
  // The unchanged source of a copy.
  return changed === -1 ? copies?.toSorted()[0] : undefined;
}
