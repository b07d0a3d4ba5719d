import { existsSync } from "node:fs";
import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { UnknownRepository } from "../../common/board/opsSnapshot.js";
import { addTo } from "../../common/lib/groups.js";
import { membersOf, textOrEmpty, textsIn } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { isPathInside, realOrResolved, statusAt } from "../platform/paths.js";
import { readProfileFile, writeProfileFile } from "../platform/profileFiles.js";
import { copiesNamedBy, copiesNamedSoFar } from "../record/namedCopies.js";
import { rememberedWithWalk } from "../record/walkMemory.js";
import type { GitFailure } from "./git/answers.js";
import { repositoryFrom, workTreeAround } from "./git/folders.js";

/**
 * Git runs programs that a repository's settings name, and a board from somebody else can name
 * copies of a repository that came with it. So git runs in a repository that a board names only if
 * this profile has started a task there, or if the operator has said that it is his. The data folder
 * keeps which ones these are.
 */

/** Undefined in a process that keeps no such file. Every repository counts as known there. */
let file: string | undefined;
/** Only the console writes it. */
let isKeeper = false;
/** Git's folders of the known repositories, with the time at which each was made. */
const known = new Map<string, string>();
/** Tells whether the file has changed since it was read. */
let readAs: string | undefined;
/** The copies and repositories that were found to be known, with their real paths. */
const passed = new Map<string, string>();
const changes = createKeyedQueue();

/** From now on, unknown repositories are refused. */
export async function judgeRepositories(dataFolder: string): Promise<void> {
  file = path.join(dataFolder, "known-repositories.json");
  isKeeper = true;
  readAs = undefined;
  known.clear();
  passed.clear();
  // Without it, the tools of agents would take every repository for known.
  if (!existsSync(file)) await writeProfileFile(file, { repositories: {} });
}

/**
 * For a tool that an agent starts: it follows the console's file, if there is one. The agent works in
 * this folder already, so its repository counts as known.
 */
export function followJudgedRepositories(dataFolder: string): void {
  const kept = path.join(dataFolder, "known-repositories.json");
  if (!existsSync(kept)) return;
  file = kept;
  isKeeper = false;
  const storage = storageOf(process.cwd());
  if (storage !== null) known.set(storage, madeAt(storage));
}

/** The operator starts a task there, or says that it is his. */
export async function knowRepository(folder: string): Promise<void> {
  const storage = file === undefined ? null : storageOf(folder);
  if (storage !== null && known.get(storage) !== madeAt(storage)) await know(storage);
}

/** Whether a repository is known at this place, where it may be no longer. */
export async function isKnownPlace(repository: string): Promise<boolean> {
  if (file === undefined) return false;
  await readAnswers();
  return known.has(path.join(realOrResolved(repository), ".git"));
}

/** Why git must not run in a folder. Null if it may. */
export async function whyNotLookedAt(folder: string): Promise<GitFailure | null> {
  const judged = await judgeFolder(folder);
  return judged === "own" || judged === "foreign" ? null : judged;
}

/**
 * How git may run in a folder: as in the operator's own repositories, or without the programs that a
 * foreign one names. Or why it must not run there.
 */
export async function judgeFolder(folder: string): Promise<"own" | "foreign" | GitFailure> {
  if (file === undefined) return "own";
  const real = realOrResolved(folder);
  const found = repositoryFrom(real);
  if (found !== null && (await isKnown(found.storage))) return "own";
  await readAnswers();
  if (found !== null && (await isKnown(found.storage))) return "own";
  for (const [place, top] of passed) {
    // Another repository has taken its place.
    if (top === found?.top) passed.delete(place);
  }
  const isIn = (place: string) => isPathInside(real, realOrResolved(place), { dottedNames: false });
  for (const place of placesOf(copiesNamedSoFar())) {
    // Git might see what Ostrand doesn't.
    if (found === null && existsSync(real) && isIn(place)) return nothingIn(real);
    const other = await unknownStorageOf(place);
    if (other !== null && (other === found?.storage || isIn(place))) return refusalOf(other);
  }
  return "foreign";
}

/** The answer for a place that a record names and that has no repository. */
function nothingIn(folder: string): GitFailure {
  const copy = workTreeAround(folder);
  if (copy === null) {
    const said = "fatal: not a git repository (or any of the parent directories): .git";
    return { ok: false, detail: "not a git repository", message: `${said}: ${folder}`, said };
  }
  const detail = `the repository of ${copy} isn't where its copy looks for it — if you moved or renamed it, run “git worktree repair” in its new folder`;
  return { ok: false, detail, message: `${detail}.`, said: "" };
}

function refusalOf(storage: string): GitFailure {
  const detail = `Ostrand doesn't look at ${repositoryAt(storage)}: a board names it, and you never started a task in it. If it is yours, say so in the working notes of one of its tasks`;
  return { ok: false, notLookedAt: true, detail, message: `${detail}.`, said: "" };
}

/** Refuses to run checks or agents in a folder that isn't a copy of a known repository. */
export async function assertMayRunIn(copy: string): Promise<void> {
  if (file === undefined || !existsSync(copy)) return;
  const real = realOrResolved(copy);
  if (repositoryFrom(real)?.top !== real) {
    throw new Error(`Nothing was run, because ${copy} isn't a copy that git can read.`);
  }
  const refusal = await whyNotLookedAt(copy);
  if (refusal !== null) throw new Error(refusal.message);
}

/** The repositories that these records name and that aren't looked at. */
export async function unknownRepositoriesIn(
  records: readonly BoardEventRecord[],
): Promise<UnknownRepository[]> {
  if (file === undefined) return [];
  await readAnswers();
  const found = new Map<string, Set<string>>();
  for (const [place, taskIds] of placesIn(records)) {
    const storage = await unknownStorageOf(place);
    if (storage === null) continue;
    found.set(storage, new Set([...(found.get(storage) ?? []), ...taskIds]));
  }
  return Array.from(found, ([storage, taskIds]) => ({
    folder: repositoryAt(storage),
    taskIds: [...taskIds],
  }));
}

/** With the tasks whose records name them. */
const placesIn = rememberedWithWalk((records): ReadonlyMap<string, string[]> => {
  const found = new Map<string, string[]>();
  for (const record of records) {
    const taskId = textOrEmpty(record.taskId);
    for (const place of placesOf(copiesNamedBy(record))) addTo(found, place, taskId);
  }
  return found;
});

/** The copies, and the repositories to which they belong by their paths. */
function placesOf(copies: Iterable<string>): Set<string> {
  return new Set([...copies].flatMap((copy) => [copy, repositoryBesideCopy(copy) ?? copy]));
}

/** Null for a place that is known, or where git finds nothing. */
async function unknownStorageOf(place: string): Promise<string | null> {
  if (passed.has(place) || !path.isAbsolute(place) || !existsSync(place)) return null;
  const storage = storageOf(place);
  if (storage === null || !(await isKnown(storage))) return storage;
  passed.set(place, realOrResolved(place));
  return null;
}

/**
 * A place in which the operator has started tasks stays his, whatever he puts there. A repository that
 * he renamed is known in its new place too.
 */
async function isKnown(storage: string): Promise<boolean> {
  if (known.has(storage)) return true;
  const made = madeAt(storage);
  const isMoved =
    made !== "" && [...known].some(([place, at]) => at === made && hasMoved(place, storage));
  if (isMoved) await know(storage);
  return isMoved;
}

/** The operator may have left a link in the old place. */
function hasMoved(place: string, storage: string): boolean {
  return !existsSync(place) || realOrResolved(place) === storage;
}

/**
 * When the folder was made, which no archive and no copy can set, and its number on the disk: what is
 * unpacked together can have one time. Empty where the file system doesn't keep the time.
 */
function madeAt(storage: string): string {
  const { birthtimeNs, ino } = statusAt(storage) ?? {};
  return birthtimeNs ? `${birthtimeNs} ${ino}` : "";
}

function storageOf(folder: string): string | null {
  return repositoryFrom(realOrResolved(folder))?.storage ?? null;
}

function repositoryAt(storage: string): string {
  return path.basename(storage) === ".git" ? path.dirname(storage) : storage;
}

/** Another process may have added some. */
async function readAnswers(): Promise<void> {
  const entry = statusAt(file ?? "");
  const now = entry && [entry.ino, entry.size, entry.mtimeNs].join();
  if (now === readAs) return;
  const answers = membersOf(await readProfileFile(file ?? ""));
  // An earlier version kept only the names.
  for (const storage of textsIn(answers.repositories)) known.set(storage, "");
  for (const [storage, made] of Object.entries(membersOf(answers.repositories))) {
    known.set(storage, textOrEmpty(made));
  }
  readAs = now;
}

function know(storage: string): Promise<void> {
  return changes.run("file", async () => {
    if (file === undefined) return;
    await readAnswers();
    known.set(storage, madeAt(storage));
    if (isKeeper) await writeProfileFile(file, { repositories: Object.fromEntries(known) });
  });
}
