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

/** The commit where the copy's branch began; null when it can't be found. */
export async function resolveBase(folder: string, branch: string): Promise<string | null> {
  const mergeBase = async (other: string) =>
    (await tryGit(folder, ["merge-base", "HEAD", other]))?.trim() || null;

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

export async function observeChanges(folder: string, branch: string): Promise<ObservedChanges> {
  const base = await resolveBase(folder, branch);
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
export function isControlPlane(name: string): boolean {
  return name === ".corvane" || name.startsWith(".corvane/");
}

// Working out the changes

const COMMITTED = 0;
const INDEX = 1;
const WORK_TREE = 2;

/** What happened to one name, by the stage (committed, index, work tree) at which it did. */
interface NameHistory {
  changedAt: number;
  renamed: { at: number; to: string } | null;
  copies: readonly string[];
}

export function readChanges(committedList: string, statusList: string): ObservedChanges {
  const names = new Map<string, NameHistory>();
  const historyOf = (name: string) => {
    const known = names.get(name);
    if (known) return known;
    const history: NameHistory = { changedAt: -1, renamed: null, copies: [] };
    names.set(name, history);
    return history;
  };
  const changed = (name: string, stage: number) => {
    const history = historyOf(name);
    history.changedAt = Math.max(history.changedAt, stage);
  };
  const moved = (from: string, to: string, letter: string | undefined, stage: number) => {
    changed(to, stage);
    const history = historyOf(from);
    if (letter === "C") history.copies = [...history.copies, to];
    else if (stage >= (history.renamed?.at ?? -1)) history.renamed = { at: stage, to };
  };

  for (const { code, paths } of nameStatusEntries(committedList)) {
    const [first, second] = paths.map(normalizeName);
    if (first === undefined) continue;
    if (second === undefined) changed(first, COMMITTED);
    else moved(first, second, code[0], COMMITTED);
  }
  for (const entry of statusEntries(statusList)) {
    const name = normalizeName(entry.name);
    const [x = " ", y = " "] = entry.code;
    if (entry.code === "??") {
      changed(name, WORK_TREE);
      continue;
    }
    if (entry.source !== null) {
      const staged = x === "R" || x === "C";
      moved(normalizeName(entry.source), name, staged ? x : y, staged ? INDEX : WORK_TREE);
    }
    if (!" RC".includes(x)) changed(name, INDEX);
    if (!" RC".includes(y)) changed(name, WORK_TREE);
  }

  const files = [...names.keys()].filter((name) => name !== "" && !isControlPlane(name)).sort();
  const listed = new Set(files);
  const count = new Set(files.map((name) => finalName(name, names, listed))).size;
  return { files, count };
}

/** The name under which a file is counted: the last one it got, as far as that is listed. */
function finalName(
  start: string,
  names: ReadonlyMap<string, NameHistory>,
  listed: ReadonlySet<string>,
): string {
  let name = nextName(names.get(start));
  if (name === undefined) return start;
  const visited = new Set([start]);
  let last = start;
  while (name !== undefined && !visited.has(name)) {
    visited.add(name);
    if (listed.has(name)) last = name;
    name = nextName(names.get(name));
  }
  return last;
}

function nextName(history: NameHistory | undefined): string | undefined {
  if (!history) return undefined;
  const { changedAt, renamed, copies } = history;
  if (renamed) return renamed.at > changedAt ? renamed.to : undefined;
  // The source of a copy, itself unchanged.
  return changedAt === -1 ? [...copies].sort()[0] : undefined;
}
