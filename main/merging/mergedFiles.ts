import type { Stats } from "node:fs";
import { lstat, readdir, unlink } from "node:fs/promises";
import path from "node:path";
import { type NameStatusEntry, namesIn, shownName } from "../repository/git/lists.js";
import { askGit, OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";

/**
 * The names of the files that a merge writes in the operator's folder. Each character stands for one
 * byte, since names needn't be UTF-8.
 */
export interface WrittenFiles {
  /** Files that the operator's branch doesn't contain yet. */
  added: string[];
  /** Files that it already contains, including those that the merge deletes. */
  changed: string[];
}

export function writtenFiles(changes: readonly NameStatusEntry[]): WrittenFiles {
  const written: WrittenFiles = { added: [], changed: [] };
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
 * is full, or a filter has no connection. What was last changed before the merge is the operator's.
 */
export async function putBack(
  repository: string,
  { added, changed }: WrittenFiles,
  begun: number,
): Promise<void> {
  for (const name of added) {
    const found = await lookAt(repository, name);
    if (found && found.ctimeMs >= begun) await unlink(placeOf(repository, name)).catch(() => {});
  }
  const left = await askGit(repository, ["diff", "--name-only", "-z", "--ignore-submodules=all"], {
    atMost: OBSERVE_MAX_BUFFER,
    encoding: "latin1",
  });
  // Git restores nothing if it doesn't know one of the names.
  const differing = new Set(left.ok ? namesIn(left.value) : []);
  const names: string[] = [];
  for (const name of changed) {
    if (!differing.has(name)) continue;
    const found = await lookAt(repository, name);
    if (!found || found.ctimeMs >= begun) names.push(name);
  }
  if (names.length === 0) return;
  const restore = ["checkout", "--pathspec-from-file=-", "--pathspec-file-nul"];
  const input = names.join("\0");
  await askGit(repository, restore, { variables: LITERALLY, input, encoding: "latin1" });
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
