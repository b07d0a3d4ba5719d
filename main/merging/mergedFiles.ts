import type { Stats } from "node:fs";
import { lstat, readdir, unlink } from "node:fs/promises";
import path from "node:path";
import { readCheckout } from "../copies/checkoutSettings.js";
import { withCommitView } from "../copies/copyView.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { required } from "../repository/git/answers.js";
import { headCommit } from "../repository/git/headCommit.js";
import {
  type NameStatusEntry,
  namesIn,
  shownName,
  type TrackedEntry,
} from "../repository/git/lists.js";
import { askGit, OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { ABSENT, namesOtherwiseIn } from "./mergePreview.js";

/**
 * The names of the files that a merge writes in the operator's folder. Each character stands for one
 * byte, since names needn't be UTF-8.
 */
export interface WrittenFiles {
  /** Files that the operator's branch doesn't contain yet. */
  added: string[];
  /** Files that it already contains, including those that the merge deletes. */
  changed: string[];
  /** All of them as the merge leaves them. */
  merged: readonly TrackedEntry[];
}

export function writtenFiles(
  changes: readonly NameStatusEntry[],
  merged: readonly TrackedEntry[],
): WrittenFiles {
  const written: WrittenFiles = { added: [], changed: [], merged };
  for (const { code, paths } of changes) {
    const [name, newName] = paths;
    written[code === "A" ? "added" : "changed"].push(name);
    if (newName !== undefined) written.added.push(newName);
  }
  return written;
}

function lookAt(repository: string, name: string): Promise<Stats | null> {
  return lstat(placeOf(repository, name)).catch(() => null);
}

function placeOf(repository: string, name: string): Buffer {
  return Buffer.concat([Buffer.from(repository + path.sep), Buffer.from(name, "latin1")]);
}

const LITERALLY = { GIT_LITERAL_PATHSPECS: "1" };

/**
 * Puts back what a merge left half done. Git stops in the middle when it can't write a file: the disk
 * is full, or a filter has no connection. What was last changed before the merge, or holds something
 * else than the merge brings, is the operator's.
 */
export async function putBack(
  repository: string,
  { added, changed, merged }: WrittenFiles,
  begun: number,
): Promise<void> {
  const settings = await optionalFilters(repository).catch(() => ({}));
  // If git can't tell, nothing of his may be lost.
  const isOperators = await operatorsFiles({ repository, merged, begun, settings }).catch(
    (): IsOperators => async () => true,
  );
  for (const name of added) {
    const found = await lookAt(repository, name);
    if (found && !(await isOperators(name, found))) {
      await unlink(placeOf(repository, name)).catch(() => {});
    }
  }
  const left = await askGit(repository, ["diff", "--name-only", "-z", "--ignore-submodules=all"], {
    atMost: OBSERVE_MAX_BUFFER,
    encoding: "latin1",
    settings,
  });
  // Git restores nothing if it doesn't know one of the names.
  const differing = new Set(left.ok ? namesIn(left.value) : []);
  const names: string[] = [];
  for (const name of changed) {
    if (!differing.has(name)) continue;
    const found = await lookAt(repository, name);
    if (!found || !(await isOperators(name, found))) names.push(name);
  }
  if (names.length === 0) return;
  const restore = ["checkout", "--pathspec-from-file=-", "--pathspec-file-nul"];
  const input = names.join("\0");
  await askGit(repository, restore, { variables: LITERALLY, input, encoding: "latin1" });
}

/** Settings with which git compares files although a filter fails, such as the one that stopped it. */
async function optionalFilters(repository: string): Promise<Record<string, string>> {
  const names = Object.keys((await readCheckout(repository)).filters);
  return Object.fromEntries(names.map((name) => [`filter.${name}.required`, "false"]));
}

type IsOperators = (name: string, found: Stats) => Promise<boolean>;

interface HalfMerge extends Pick<WrittenFiles, "merged"> {
  repository: string;
  begun: number;
  settings: Record<string, string>;
}

/** A slow merge takes minutes, in which the operator may edit a file that git has written already. */
async function operatorsFiles({
  repository,
  merged,
  begun,
  settings,
}: HalfMerge): Promise<IsOperators> {
  const commit = required(await headCommit(repository));
  const own = { folder: repository, commit, isOperators: true } as const;
  const differing = await withCommitView(own, async (view) => {
    const optionsAt = (place: string) => ({ ...view.optionsAt(place), settings });
    return new Set(await namesOtherwiseIn(repository, merged, { ...view, optionsAt }));
  });
  const entries = new Map(merged.map((entry) => [entry.name, entry]));
  return async (name, found) => {
    const entry = entries.get(name);
    if (found.ctimeMs < begun || !entry) return true;
    const isWhole = entry.mode !== ABSENT && !differing.has(name);
    return !isWhole && !(await isBeginningOf(entry, repository, found));
  };
}

/** Whether git could have been stopped while it wrote this file. */
async function isBeginningOf(
  { id, name }: TrackedEntry,
  repository: string,
  found: Stats,
): Promise<boolean> {
  const file = path.join(repository, shownName(name));
  const text = found.isFile() && (await readRegularFile(file).catch(() => null));
  if (!text) return false;
  let at = 0;
  let isSame = true;
  const onStdout = (chunk: Buffer) => {
    const part = text.subarray(at, at + chunk.length);
    isSame &&= part.equals(chunk.subarray(0, part.length));
    at += chunk.length;
  };
  const isThere = (await askGit(repository, ["cat-file", "blob", id], { onStdout })).ok;
  return isThere && isSame && at >= text.length;
}

/**
 * The operator's file at a path where the merge would create a new one. Git silently overwrites
 * files that it ignores, which may hold passwords or local data.
 */
export async function uncommittedInTheWay(
  repository: string,
  newNames: readonly string[],
): Promise<string | undefined> {
  const looked = new Map<string, Promise<Stats | null>>();
  const look = (place: string) => {
    const found = looked.get(place) ?? lookAt(repository, place);
    looked.set(place, found);
    return found;
  };
  const asked = new Set<string>();
  for (const name of newNames) {
    const place = await firstInTheWay(name, look);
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
