import { readSync, type Stats } from "node:fs";
import { lstat, readlink, rmdir, unlink } from "node:fs/promises";
import path from "node:path";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { readCheckout } from "../copies/checkoutSettings.js";
import { editedFiles } from "../copies/copyContent.js";
import { BYTES } from "../copies/copyView.js";
import { pause } from "../platform/heldFiles.js";
import { openRegularFile } from "../platform/regularFiles.js";
import type { GitAnswer } from "../repository/git/answers.js";
import {
  ABSENT,
  attributesIn,
  type ChangedEntry,
  listOf,
  namesIn,
  SUBMODULE_MODE,
  utf8Name,
} from "../repository/git/lists.js";
import { blobId } from "../repository/git/objectIds.js";
import { deleteReplaced } from "../repository/git/packs.js";
import {
  askGit,
  type GitOptions,
  OBSERVE_MAX_BUFFER,
  runGit,
  tryGit,
} from "../repository/git/runner.js";
import type { LaneMerge } from "./mergePlan.js";

function statusIn(repository: string, name: string): Promise<Stats | null> {
  return lstat(placeOf(repository, name)).catch(() => null);
}

function placeOf(repository: string, name: string): Buffer {
  return Buffer.concat([Buffer.from(repository + path.sep), Buffer.from(name, "latin1")]);
}

interface WrittenMerge {
  /** All files that the merge changes, as it leaves them. */
  merged: readonly ChangedEntry[];
  /** When the program was started that has written some of them, in milliseconds. */
  since: number;
  /** It didn't end by itself, so it can have left a file unfinished. */
  isCutShort: boolean;
}

/**
 * Takes back what git has written of a merge that it couldn't finish, for example because a filter
 * failed. Returns the names of new files that stay because they hold more than the merge brings.
 */
export async function putBack(
  { repository, onto }: Pick<LaneMerge, "repository" | "onto">,
  commit: string,
  written: WrittenMerge,
): Promise<string[]> {
  // Git writes its index last, and a hook can refuse the branch's move even after that.
  await askWhenFree(repository, ["read-tree", "-i", "-m", commit, onto]);
  const { stay } = await removeMerged(repository, written);
  await restore(repository, written.merged);
  return stay.flatMap(({ name, isNew }) => (isNew ? utf8Name(name) : []));
}

/**
 * The same for what hooks have written before the merge arrives. Some programs that check what is to
 * be committed put it into the folder for that time, and leave it there when they are stopped.
 */
export async function putBackAfterHooks(repository: string, written: WrittenMerge): Promise<void> {
  const { isRemoved } = await removeMerged(repository, written);
  // Otherwise the operator has deleted what is missing.
  if (isRemoved) await restore(repository, written.merged);
}

/** The error for a merge that git didn't finish. It tells how the operator's folder is. */
export async function failedMerge(
  repository: string,
  why: string,
  stay: readonly string[] = [],
): Promise<Error> {
  const note = await editedFiles(repository).then(
    (edited) => {
      if (edited.length > 0)
        return " — WARNING: working tree still shows tracked changes, inspect the repo";
      return stay.length > 0
        ? ` — WARNING: ${namesInWords(stay)} may still hold the agent's work beside yours`
        : " (working tree restored clean)";
    },
    () => " — WARNING: could not re-check the working tree, inspect the repo",
  );
  return new Error(`promotion merge failed and was aborted${note}: ${why}`);
}

const LISTING = { ...BYTES, atMost: OBSERVE_MAX_BUFFER };

/** Settings with which git compares files although a filter fails, such as the one that stopped it. */
async function optionalFilters(repository: string): Promise<Record<string, string>> {
  const names = Object.keys((await readCheckout(repository)).filters);
  return Object.fromEntries(names.map((name) => [`filter.${name}.required`, "false"]));
}

/**
 * Other programs, such as editors, mostly hold the lock of git's index for moments only. What they did
 * meanwhile can speak against the command, so `requireStill` is asked before each try.
 */
export async function askWhenFree(
  repository: string,
  command: readonly string[],
  options?: GitOptions,
  requireStill?: () => Promise<void>,
): Promise<GitAnswer> {
  for (let tries = 20; ; tries -= 1) {
    await requireStill?.();
    const answer = await askGit(repository, command, options);
    if (answer.ok || !answer.busy || tries === 1) return answer;
    await pause(100);
  }
}

/** Some disks note the time of a file only to two seconds. */
const CLOCK_STEP_MS = 2000;

/**
 * Removes the files that hold exactly what the merge brings. The operator may have saved others
 * meanwhile, and these stay.
 */
async function removeMerged(
  repository: string,
  written: WrittenMerge,
): Promise<{ isRemoved: boolean; stay: ChangedEntry[] }> {
  const settings = await optionalFilters(repository);
  const look = (place: string) => statusIn(repository, place);
  const found = new Map<ChangedEntry, Stats>();
  for (const entry of await possiblyWritten(repository, written, settings)) {
    const status = await look(entry.name);
    if (!status || status.isDirectory() || status.ctimeMs < written.since - CLOCK_STEP_MS) continue;
    // Behind a link lies something else.
    if ((await firstInTheWay(entry.name, look)) === entry.name) found.set(entry, status);
  }
  const files = [...found].filter(([, status]) => status.isFile()).map(([entry]) => entry);
  const ids = await storedIds(repository, files, settings);
  const stay: ChangedEntry[] = [];
  for (const [entry, { ctimeMs, ino }] of found) {
    const id = ids.get(entry) ?? (await linkId(repository, entry));
    const isMerged =
      id === entry.id || (written.isCutShort && (await isBeginningOf(entry, repository)));
    const now = await look(entry.name);
    const isSame = isMerged && now?.ctimeMs === ctimeMs && now.ino === ino;
    if (!isSame || !(await removeFile(repository, entry.name))) stay.push(entry);
  }
  return { isRemoved: stay.length < found.size, stay };
}

/**
 * The ids under which git would store these files as they are now. It writes nothing for that, so it
 * can also tell when the disk is full.
 */
async function storedIds(
  repository: string,
  entries: readonly ChangedEntry[],
  settings: Record<string, string>,
): Promise<Map<ChangedEntry, string>> {
  if (entries.length === 0) return new Map();
  const input = entries.map(({ name }) => `${quotedName(name)}\n`).join("");
  const options = { ...LISTING, settings, input };
  const text = await tryGit(repository, ["hash-object", "--stdin-paths"], options);
  const ids = text?.split("\n") ?? [];
  return new Map(entries.map((entry, at) => [entry, ids[at] ?? ""]));
}

/** One line, whatever the name holds. */
function quotedName(name: string): string {
  const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, "0")}`;
  return `"${name.replace(/[^\w./-]/g, octal)}"`;
}

/** For a symbolic link, git stores the path in it. */
async function linkId(repository: string, { id, name }: ChangedEntry): Promise<string> {
  const target = await readlink(placeOf(repository, name), "buffer").catch(() => Buffer.alloc(0));
  return blobId(target, id);
}

/** The merge's files that differ from git's index, or are new in a folder that got new files. */
async function possiblyWritten(
  repository: string,
  { merged, since }: WrittenMerge,
  settings: Record<string, string>,
): Promise<ChangedEntry[]> {
  const compare = ["diff", "--name-only", "-z", "--no-renames", "--ignore-submodules=all"];
  const changed = new Set(namesIn(await runGit(repository, compare, { ...LISTING, settings })));
  const folders = new Set(merged.map(({ name }) => path.posix.dirname(name)));
  for (const folder of folders) {
    const status = await statusIn(repository, folder);
    if (!status || status.mtimeMs < since - CLOCK_STEP_MS) folders.delete(folder);
  }
  return merged.filter(
    ({ name, mode, isNew }) =>
      ![ABSENT, SUBMODULE_MODE].includes(mode) &&
      (changed.has(name) || (isNew && folders.has(path.posix.dirname(name)))),
  );
}

/** Removes a file, and the folders that are empty without it. */
async function removeFile(repository: string, name: string): Promise<boolean> {
  const isDone = (act: Promise<void>) =>
    act.then(
      () => true,
      () => false,
    );
  if (!(await isDone(unlink(placeOf(repository, name))))) return false;
  for (let end = name.lastIndexOf("/"); end !== -1; end = name.lastIndexOf("/", end - 1)) {
    if (!(await isDone(rmdir(placeOf(repository, name.slice(0, end)))))) break;
  }
  return true;
}

/** Whether git could have been stopped while it wrote this file. */
async function isBeginningOf({ id, name }: ChangedEntry, repository: string): Promise<boolean> {
  const handle = await openRegularFile(path.join(repository, utf8Name(name))).catch(() => null);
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

/** Writes those that are missing as the index has them. Git overwrites nothing here. */
async function restore(repository: string, entries: readonly ChangedEntry[]): Promise<void> {
  const deleted = ["ls-files", "--deleted", "-z"];
  const missing = new Set(namesIn(await runGit(repository, deleted, LISTING)));
  const free: string[] = [];
  for (const { name } of entries) {
    if (!missing.has(name)) continue;
    // At a file in place of a folder, git would stop, and leave out all others too.
    const inTheWay = await firstInTheWay(name, (place) => statusIn(repository, place));
    if (inTheWay === null) free.push(name);
  }
  if (free.length === 0) return;
  const ask = ["check-attr", "--stdin", "-z", "filter"];
  const answer = await tryGit(repository, ask, { ...LISTING, input: listOf(free) });
  const filtered = new Set(attributesIn(answer ?? "").map(([name]) => name));
  // Agents can have replaced what git would read here. On a full disk, nothing can be done about that.
  await deleteReplaced(repository).catch(() => {});
  const write = (which: readonly string[]) => {
    const options = { ...BYTES, input: listOf(which) };
    return askGit(repository, ["checkout-index", "--quiet", "-z", "--stdin"], options);
  };
  await write(free.filter((name) => !filtered.has(name)));
  // A filter can fail, which ends git.
  if (filtered.size > 0) await write([...filtered]);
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
