import { existsSync } from "node:fs";
import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { membersOf, parseJson, prettyJson, textsIn } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { bounded } from "../platform/deadlines.js";
import { selfAndAncestors } from "../platform/folderOverlap.js";
import { isPathInside, realOrResolved, sameFolder } from "../platform/paths.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import { walkEventChain } from "../record/eventChain.js";
import { eventPathOf } from "../record/headRecords.js";
import { copiesNamedSoFar, copyNamedBy } from "../record/namedCopies.js";
import { rememberedWithWalk } from "../record/walkMemory.js";
import { gitFoldersOf, workTreeAround } from "./git/folders.js";

/**
 * Git runs programs that a repository's settings name, and a board from somebody else can name
 * copies of a repository that came with it. So git runs in a repository that a board names only if
 * this profile has started a task there, or if the operator has said that it is his. The data folder
 * keeps which ones these are.
 */

/** Undefined in a process that keeps no such file. Every repository counts as known there. */
let file: string | undefined;
let begun: Promise<void> = Promise.resolve();
/** Git's folders of the known repositories. */
const known = new Set<string>();
/** Copies and repositories that were found to be known. */
const passed = new Set<string>();
const changes = createKeyedQueue();

const BOARD_WITHIN_MS = 5000;

/**
 * From now on, unknown repositories are refused. A profile from before this file existed knows those
 * that its boards name.
 */
export function judgeRepositories(
  dataFolder: string,
  earlierBoards: () => Promise<readonly string[]>,
): void {
  file = path.join(dataFolder, "known-repositories.json");
  known.clear();
  passed.clear();
  begun = existsSync(file)
    ? Promise.resolve()
    : beginFrom(earlierBoards).catch((error) => console.warn("[repositories]", error));
}

async function beginFrom(earlierBoards: () => Promise<readonly string[]>): Promise<void> {
  const found: string[] = [];
  for (const board of new Set(await earlierBoards())) {
    const read = () => walkEventChain(eventPathOf(board)).catch(() => null);
    const walk = await bounded(read, BOARD_WITHIN_MS);
    if (walk === null || typeof walk !== "object") continue;
    for (const place of placesIn(walk.chained)) found.push((await storageOf(place)) ?? "");
  }
  await add(found.filter(Boolean));
}

/**
 * For a tool that an agent starts: it follows the console's file, if there is one. The agent works in
 * this folder already, so its repository counts as known.
 */
export function followJudgedRepositories(dataFolder: string): void {
  const kept = path.join(dataFolder, "known-repositories.json");
  if (!existsSync(kept)) return;
  file = kept;
  begun = storageOf(process.cwd()).then((storage) => void (storage && known.add(storage)));
}

/** The operator starts a task there, or says that it is his. */
export async function knowRepository(folder: string): Promise<void> {
  const storage = file === undefined ? null : await storageOf(folder);
  if (storage !== null && !known.has(storage)) await add([storage]);
}

/** Why git must not run in a folder. Null if it may. */
export async function whyNotLookedAt(folder: string): Promise<string | null> {
  if (file === undefined) return null;
  await begun;
  const storage = await storageOf(folder);
  if (storage === null || known.has(storage)) return null;
  await readKnown();
  if (known.has(storage)) return null;
  const real = realOrResolved(folder);
  for (const place of placesOf(copiesNamedSoFar())) {
    const other = await unknownStorageOf(place);
    if (other === null) continue;
    if (other === storage || isPathInside(real, realOrResolved(place), { dottedNames: false })) {
      return `Ostrand doesn't look at ${repositoryAt(other)}: a board names it, and you never started a task there. If it is yours, say so on My work`;
    }
  }
  return null;
}

/** Refuses to run checks or agents in a folder that isn't a copy of a known repository. */
export async function assertMayRunIn(copy: string): Promise<void> {
  if (file === undefined || !existsSync(copy)) return;
  const reason = await whyNotLookedAt(copy);
  if (reason !== null) throw new Error(`${reason}.`);
  const real = realOrResolved(copy);
  if (workTreeAround(real) !== real || (await storageOf(real)) === null) {
    throw new Error(`Nothing was run, because ${copy} isn't a copy that git can read.`);
  }
}

/** The repositories that these records name and that aren't looked at. */
export async function unknownRepositoriesIn(
  records: readonly BoardEventRecord[],
): Promise<string[]> {
  if (file === undefined) return [];
  await begun;
  await readKnown();
  const found = new Set<string>();
  for (const place of placesIn(records)) {
    const storage = await unknownStorageOf(place);
    if (storage !== null) found.add(repositoryAt(storage));
  }
  return [...found];
}

const placesIn = rememberedWithWalk((records) =>
  placesOf(new Set(records.flatMap((record) => copyNamedBy(record) ?? []))),
);

/** The copies, and the repositories to which they belong by their paths. */
function placesOf(copies: ReadonlySet<string>): Set<string> {
  return new Set([...copies].flatMap((copy) => [copy, repositoryBesideCopy(copy) ?? copy]));
}

async function unknownStorageOf(place: string): Promise<string | null> {
  if (passed.has(place) || !path.isAbsolute(place) || !existsSync(place)) return null;
  const storage = await storageOf(place);
  if (storage === null || !known.has(storage)) return storage;
  passed.add(place);
  return null;
}

function repositoryAt(storage: string): string {
  return path.basename(storage) === ".git" ? path.dirname(storage) : storage;
}

/** The git folder whose settings count in a folder, found as git does. Null if there is none. */
async function storageOf(folder: string): Promise<string | null> {
  const real = realOrResolved(folder);
  const workTree = workTreeAround(real);
  for (const top of selfAndAncestors(real)) {
    if (["HEAD", "objects"].every((name) => existsSync(path.join(top, name)))) return top;
    if (top !== workTree) continue;
    const { own, common } = await gitFoldersOf(top).catch(() => ({ own: top, common: top }));
    // Its repository was moved, and git finds nothing there either.
    if (!existsSync(own)) return null;
    // A folder can name another repository's git folder as its own.
    return realOrResolved(own === common || (await belongsTo(own, top)) ? common : own);
  }
  return null;
}

async function belongsTo(own: string, top: string): Promise<boolean> {
  const named = await readRegularFile(path.join(own, "gitdir"), "utf8").catch(() => "");
  return sameFolder(path.dirname(path.resolve(own, named.replace(/\n$/, ""))), top);
}

/** Another process may have added some. */
async function readKnown(): Promise<void> {
  const text = await readRegularFile(file ?? "", "utf8").catch(() => "");
  for (const storage of textsIn(membersOf(parseJson(text)).repositories)) known.add(storage);
}

function add(storages: readonly string[]): Promise<void> {
  return changes.run("file", async () => {
    if (file === undefined) return;
    await readKnown();
    for (const storage of storages) known.add(storage);
    await writeFileAtomic(file, prettyJson({ version: 1, repositories: [...known] }));
  });
}
