import { AgentBridgeError, OBSERVE_MAX_BUFFER, runGit, tryGit } from "./bridgeGit.js";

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

/** `HEAD` when the folder is on no branch. */
export async function currentBranch(folder: string): Promise<string> {
  return (await runGit(folder, ["rev-parse", "--abbrev-ref", "HEAD"])).trim();
}

/**
 * The commit from which the copy's changes count; null when it can't be found. An agent can move every
 * branch, so the commit at which its lane began decides wherever that is on record.
 */
export async function resolveBase(
  folder: string,
  branch: string,
  laneStart: string | null = null,
): Promise<string | null> {
  const mergeBase = async (other: string) =>
    (await tryGit(folder, ["merge-base", "HEAD", other]))?.trim() || null;
  if (laneStart !== null) return await mergeBase(laneStart);

  const upstream = ["rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{u}"];
  const tracked = (await tryGit(folder, upstream))?.trim();
  const base = tracked ? await mergeBase(tracked) : null;
  if (base !== null) return base;
  for (const candidate of DEFAULT_BRANCH_CANDIDATES) {
    if (candidate === branch) continue;
    if ((await tryGit(folder, ["rev-parse", "--verify", "--quiet", candidate])) === null) continue;
    const found = await mergeBase(candidate);
    if (found !== null) return found;
  }
  return null;
}

/** The empty tree's id in the form that the repository uses. */
export async function emptyTree(folder: string): Promise<string> {
  const head = (await tryGit(folder, ["rev-parse", "HEAD"]))?.trim() ?? "";
  return head.length === EMPTY_TREE_SHA256.length ? EMPTY_TREE_SHA256 : EMPTY_TREE;
}

/** Untracked files one by one, whatever the person's own settings say. */
export const STATUS_LIST = [
  "status",
  "--porcelain",
  "-z",
  "--untracked-files=all",
  "--ignore-submodules=none",
] as const;

export async function observeChanges(
  folder: string,
  branch: string,
  laneStart: string | null = null,
): Promise<ObservedChanges> {
  const base = await resolveBase(folder, branch, laneStart);
  // A tree is no commit, so it has no merge base and can't stand before three dots.
  const range = base === null ? [await emptyTree(folder), "HEAD"] : [`${base}...HEAD`];
  const atMost = OBSERVE_MAX_BUFFER;
  const committed = await runGit(
    folder,
    ["diff", "--name-status", "-z", "--ignore-submodules=none", ...range],
    { atMost },
  );
  return readChanges(committed, await runGit(folder, STATUS_LIST, { atMost }));
}

// Reading git's lists

export interface NameStatusEntry {
  code: string;
  /** One name, or the old and the new one of a rename or copy. */
  paths: [string] | [string, string];
}

export function nameStatusEntries(text: string): NameStatusEntry[] {
  const fields = text.split("\0");
  const entries: NameStatusEntry[] = [];
  for (let at = 0; at < fields.length; ) {
    const code = fields[at++];
    if (!code) continue;
    const first = fields[at++];
    const second = /^[RC]/.test(code) ? fields[at++] : undefined;
    if (!first || (/^[RC]/.test(code) && !second)) {
      throw new AgentBridgeError(`git diff --name-status: entry '${code}' is missing its paths`);
    }
    entries.push({ code, paths: second ? [first, second] : [first] });
  }
  return entries;
}

export interface StatusEntry {
  /** Two letters: the index and the work tree. */
  code: string;
  name: string;
  /** The old name of a rename or copy. */
  source: string | null;
}

export function statusEntries(text: string): StatusEntry[] {
  const fields = text.split("\0");
  const entries: StatusEntry[] = [];
  for (let at = 0; at < fields.length; ) {
    const field = fields[at++] ?? "";
    if (field.length < 4) continue;
    const code = field.slice(0, 2);
    const source = /[RC]/.test(code) ? fields[at++] : null;
    if (source === undefined || source === "") {
      throw new AgentBridgeError(`git status: entry '${field}' is missing its source path`);
    }
    entries.push({ code, name: field.slice(3), source });
  }
  return entries;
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

export function readChanges(committedList: string, statusList: string): ObservedChanges {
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

  for (const { code, paths } of nameStatusEntries(committedList)) {
    const [first, second] = paths;
    if (second === undefined) changed(normalizeName(first), COMMITTED);
    else moved(normalizeName(first), normalizeName(second), code[0], COMMITTED);
  }
  for (const { code, name: written, source } of statusEntries(statusList)) {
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
