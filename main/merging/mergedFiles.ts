import { readSync, type Stats } from "node:fs";
import { lstat, readdir, rmdir, unlink } from "node:fs/promises";
import path from "node:path";
import { readCheckout } from "../copies/checkoutSettings.js";
import { BYTES, withCommitView } from "../copies/copyView.js";
import { pause } from "../platform/heldFiles.js";
import { openRegularFile } from "../platform/regularFiles.js";
import { type GitAnswer, required } from "../repository/git/answers.js";
import { headCommit } from "../repository/git/headCommit.js";
import {
  ABSENT,
  attributesIn,
  type ChangedEntry,
  namesIn,
  SUBMODULE_MODE,
  shownName,
} from "../repository/git/lists.js";
import {
  askGit,
  type GitOptions,
  OBSERVE_MAX_BUFFER,
  runGit,
  tryGit,
} from "../repository/git/runner.js";
import { namesOtherwiseIn } from "./mergePreview.js";

function lookAt(repository: string, name: string): Promise<Stats | null> {
  return lstat(placeOf(repository, name)).catch(() => null);
}

function placeOf(repository: string, name: string): Buffer {
  return Buffer.concat([Buffer.from(repository + path.sep), Buffer.from(name, "latin1")]);
}

const LITERALLY = { GIT_LITERAL_PATHSPECS: "1" };

interface StoppedMerge {
  /** All files that the merge changes, as it leaves them. */
  merged: readonly ChangedEntry[];
  /** The commit or tree that the merge would have led to. */
  after: string;
  /** How long git may wait for the filters of the files that it restores. */
  filtersMs?: number;
}

/**
 * Takes a merge back that didn't get to its commit, wherever git was stopped. The operator may have
 * worked on meanwhile, so this only touches what holds exactly what the merge brings. Returns the
 * names of new files that stay because they don't.
 */
export async function putBack(
  repository: string,
  { merged, after, filtersMs }: StoppedMerge,
): Promise<string[]> {
  const notAsMerged = async (compare: string[]) => {
    const form = ["--name-only", "-z", "--no-renames"];
    return new Set(namesIn(await runGit(repository, [...compare, ...form], LISTING)));
  };
  const inHead = await notAsMerged(["diff-tree", "-r", after, "HEAD"]);
  const inIndex = await notAsMerged(["diff-index", "--cached", after]);
  // What HEAD has as merged was committed by the operator.
  const staged = merged.filter(({ name }) => inHead.has(name) && !inIndex.has(name));

  const settings = await optionalFilters(repository);
  const compare = ["diff", "--name-only", "-z", "--ignore-submodules=all"];
  const changed = new Set(namesIn(await runGit(repository, compare, { ...LISTING, settings })));
  // Git writes its index last, and the operator can have staged something else.
  const unstaged = merged.filter(
    ({ name, isNew }) => inIndex.has(name) && (isNew || changed.has(name)),
  );
  if (staged.length > 0) {
    const answer = await askWhenFree(repository, REFRESH);
    if (!answer.ok && answer.busy) throw new Error(answer.message);
  }
  // On a full disk, git needs the space of these files before it can write its index.
  const stay = await removeMerged(repository, [...staged, ...unstaged], settings);
  if (staged.length > 0) {
    const input = listOf(staged.map(({ name }) => name));
    const options = { ...BYTES, variables: LITERALLY, input };
    required(await askWhenFree(repository, UNSTAGE, options));
  }

  const deleted = ["ls-files", "--deleted", "-z"];
  const missing = new Set(namesIn(await runGit(repository, deleted, LISTING)));
  const names = merged.flatMap(({ name }) => (missing.has(name) ? name : []));
  await restore(repository, names, filtersMs);
  return stay.flatMap(({ name, isNew }) => (isNew ? shownName(name) : []));
}

const LISTING = { ...BYTES, atMost: OBSERVE_MAX_BUFFER };

/** Settings with which git compares files although a filter fails, such as the one that stopped it. */
async function optionalFilters(repository: string): Promise<Record<string, string>> {
  const names = Object.keys((await readCheckout(repository)).filters);
  return Object.fromEntries(names.map((name) => [`filter.${name}.required`, "false"]));
}

const REFRESH = ["update-index", "--refresh"];
const UNSTAGE = ["reset", "--quiet", "--pathspec-from-file=-", "--pathspec-file-nul"];

/** Other programs, such as editors, mostly hold the lock of git's index for moments only. */
async function askWhenFree(
  repository: string,
  command: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer> {
  for (let tries = 20; ; tries -= 1) {
    const answer = await askGit(repository, command, options);
    if (answer.ok || !answer.busy || tries === 1) return answer;
    await pause(100);
  }
}

function listOf(names: readonly string[]): string {
  return names.map((name) => `${name}\0`).join("");
}

/** Removes the files that hold what the merge brings, and returns the others that are there. */
async function removeMerged(
  repository: string,
  entries: readonly ChangedEntry[],
  settings: Record<string, string>,
): Promise<ChangedEntry[]> {
  const found = new Map<ChangedEntry, Stats>();
  for (const entry of entries) {
    if ([ABSENT, SUBMODULE_MODE].includes(entry.mode)) continue;
    const look = (place: string) => lookAt(repository, place);
    // Behind a link lies something else.
    if ((await firstInTheWay(entry.name, look)) !== entry.name) continue;
    const status = await look(entry.name);
    if (status && !status.isDirectory()) found.set(entry, status);
  }
  const commit = required(await headCommit(repository));
  const own = { folder: repository, commit, isOperators: true } as const;
  const differing = await withCommitView(own, async (view) => {
    const optionsAt = (place: string) => ({ ...view.optionsAt(place), settings });
    return new Set(await namesOtherwiseIn(repository, [...found.keys()], { ...view, optionsAt }));
  });
  const stay: ChangedEntry[] = [];
  for (const [entry, { ctimeMs, ino }] of found) {
    const isMerged = !differing.has(entry.name) || (await isBeginningOf(entry, repository));
    const now = await lookAt(repository, entry.name);
    if (!isMerged || now?.ctimeMs !== ctimeMs || now.ino !== ino) stay.push(entry);
    else await removeFile(repository, entry.name).catch(() => stay.push(entry));
  }
  return stay;
}

/** Removes a file, and the folders that are empty without it. */
async function removeFile(repository: string, name: string): Promise<void> {
  await unlink(placeOf(repository, name));
  for (let end = name.lastIndexOf("/"); end !== -1; end = name.lastIndexOf("/", end - 1)) {
    const isRemoved = rmdir(placeOf(repository, name.slice(0, end))).then(() => true);
    if (!(await isRemoved.catch(() => false))) return;
  }
}

/** Whether git could have been stopped while it wrote this file. */
async function isBeginningOf({ id, name }: ChangedEntry, repository: string): Promise<boolean> {
  const handle = await openRegularFile(path.join(repository, shownName(name))).catch(() => null);
  if (handle === null) return false;
  try {
    const status = await handle.stat();
    if (!status.isFile()) return false;
    let at = 0;
    let isSame = true;
    const onStdout = (chunk: Buffer) => {
      const part = Buffer.alloc(Math.max(0, Math.min(chunk.length, status.size - at)));
      isSame &&= readWhole(handle.fd, part, at) && part.equals(chunk.subarray(0, part.length));
      at += chunk.length;
    };
    const isThere = (await askGit(repository, ["cat-file", "blob", id], { onStdout })).ok;
    return isThere && isSame && at >= status.size;
  } finally {
    await handle.close();
  }
}

function readWhole(file: number, part: Buffer, at: number): boolean {
  try {
    return readSync(file, part, 0, part.length, at) === part.length;
  } catch {
    return false;
  }
}

/** Writes missing files as the index has them. Git overwrites nothing here. */
async function restore(
  repository: string,
  names: readonly string[],
  filtersMs: number | undefined,
): Promise<void> {
  const free: string[] = [];
  for (const name of names) {
    // At a file in place of a folder, git would stop, and leave out all others too.
    const inTheWay = await firstInTheWay(name, (place) => lookAt(repository, place));
    if (inTheWay === null) free.push(name);
  }
  if (free.length === 0) return;
  const ask = ["check-attr", "--stdin", "-z", "filter"];
  const answer = await tryGit(repository, ask, { ...LISTING, input: listOf(free) });
  const filtered = new Set(attributesIn(answer ?? "").map(([name]) => name));
  const write = (which: readonly string[], timeLimitMs?: number) => {
    const options = { ...BYTES, input: listOf(which), timeLimitMs };
    return askGit(repository, ["checkout-index", "--quiet", "-z", "--stdin"], options);
  };
  await write(free.filter((name) => !filtered.has(name)));
  // A filter can take long, or fail, which ends git.
  if (filtered.size > 0) await write([...filtered], filtersMs);
}

/**
 * The operator's file at a path where the merge would create a new one. Git silently overwrites
 * files that it ignores, which may hold passwords or local data.
 */
export async function uncommittedInTheWay(
  repository: string,
  merged: readonly ChangedEntry[],
): Promise<string | undefined> {
  const looked = new Map<string, Promise<Stats | null>>();
  const look = (place: string) => {
    const found = looked.get(place) ?? lookAt(repository, place);
    looked.set(place, found);
    return found;
  };
  const asked = new Set<string>();
  for (const { name, isNew } of merged) {
    const place = isNew ? await firstInTheWay(name, look) : null;
    if (place === null || asked.has(place)) continue;
    asked.add(place);
    const own = await ownFileAt(repository, place);
    if (own !== undefined) return own;
  }
  return undefined;
}

/** A file of the operator's at a path, or within it, that his branch doesn't contain. */
async function ownFileAt(repository: string, bytes: string): Promise<string | undefined> {
  const place = shownName(bytes);
  // Git can't be asked about such a name.
  if (place.includes("\ufffd")) return place;
  const others = ["ls-files", "--others", "-z", "--", place];
  const [own] = namesIn(await runGit(repository, others, { variables: LITERALLY }));
  if (own !== undefined) return own;
  const isEmptyFolder = await readdir(path.join(repository, place)).then(
    (names) => names.length === 0,
    () => false,
  );
  if (isEmptyFolder) return undefined;
  // Git lists nothing that lies in a repository within this one. Letter case is ignored, because on
  // some disks the branch's own file can have the same name in other letters.
  const tracked = ["ls-files", "-z", "--", `:(literal,icase)${place}`];
  return (await runGit(repository, tracked)) === "" ? place : undefined;
}

/** The file itself, or a file where the path needs a folder. Null if the path is free. */
async function firstInTheWay(
  name: string,
  look: (place: string) => Promise<Stats | null>,
): Promise<string | null> {
  for (let end = name.indexOf("/"); end !== -1; end = name.indexOf("/", end + 1)) {
    const folder = name.slice(0, end);
    const found = await look(folder);
    if (found === null) return null;
    if (!found.isDirectory()) return folder;
  }
  return (await look(name)) && name;
}
