import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readdir, symlink, unlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { PassThrough } from "node:stream";
import { pipeline } from "node:stream/promises";
import { createInflate, type Inflate, inflateSync } from "node:zlib";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { withClosedFolder } from "../../platform/closedFolder.js";
import { deleteUnfollowed } from "../../platform/deleteUnfollowed.js";
import { isMissing } from "../../platform/heldFiles.js";
import { mapWithConcurrency } from "../../platform/mapWithConcurrency.js";
import {
  openRegularFile,
  readRegularFile,
  readRegularFileUpTo,
} from "../../platform/regularFiles.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { FULL_ID } from "./headCommit.js";
import { algorithmOf, objectIds } from "./objectIds.js";
import { askGit, type GitOptions } from "./runner.js";

/**
 * An agent that may commit can replace and delete whatever git has stored in a file of its own, and git
 * doesn't compare an object with its id when it reads it. Packs are closed to agents. So objects are
 * taken into packs before an agent starts. `trueObjects.ts` tells whether a commit lies there.
 */

/** One after the other, so that no object is packed twice. */
const packing = createKeyedQueue();

/**
 * Packs what lies in no pack yet, unless its content isn't what its id says. `singles` is another
 * folder with such objects; by default, they are the repository's own.
 */
export async function takeIntoPacks(folder: string, singles?: string): Promise<void> {
  const { common } = await gitFoldersOf(folder);
  const objects = singles ?? path.join(common, "objects");
  const pack = () => packSingles(folder, objects);
  // Git may have moved some of them into a pack of its own meanwhile.
  await packing.run(common, () => pack().catch(pack));
}

async function packSingles(folder: string, objects: string): Promise<void> {
  const files = await singleObjects(objects);
  const ids = [...files.keys()];
  const [first] = ids;
  if (first === undefined) return;
  await withPacksAlone(folder, first, async (packs) => {
    // Another repository can lose what it lends.
    await writeFile(path.join(packs.variables.GIT_OBJECT_DIRECTORY, "info", "alternates"), "");
    const packed = required(await objectIds(folder, ids, packs));
    const others = new Map([...files].filter((_, at) => packed[at] === null));
    const replaced = new Set(await replacedAmong(others));
    const whole = [...others.keys()].filter((id) => !replaced.has(id));
    const from = { variables: { ...packs.variables, GIT_OBJECT_DIRECTORY: objects } };
    if (whole.length > 0) await makePack(folder, whole, from, packs);
  });
}

/**
 * New versions of git can prefer a file to a pack. So before git itself reads these objects, by default
 * all, each file with other content is deleted if a pack has the object. Returns the ids of those that
 * stay.
 */
export async function deleteReplaced(folder: string, ids?: ReadonlySet<string>): Promise<string[]> {
  const { common } = await gitFoldersOf(folder);
  // To list all of them would take longer than a merge's other questions to git.
  const named = ids && Array.from(ids, (id) => [id, singleIn(common, id)] as const);
  const read = named
    ? new Map(named.filter(([, file]) => existsSync(file)))
    : await singleObjects(path.join(common, "objects"));
  // A whole one stays: its pack can be damaged, or git may be about to delete that.
  const replaced = await replacedAmong(read);
  const [first] = replaced;
  if (first === undefined) return [];
  const packed = await withPacksAlone(folder, first, (packs) => objectIds(folder, replaced, packs));
  const inPacks = new Set(required(packed));
  // Removes links in place of their folders.
  if (ids) await singleObjects(path.join(common, "objects"));
  return replaced.filter((id) => {
    const file = read.get(id) ?? "";
    return !(inPacks.has(id) && deleteUnfollowed(file)) && existsSync(file);
  });
}

/** The file that git reads before a pack, if it is there. */
export function singleIn(common: string, id: string): string {
  return path.join(common, "objects", id.slice(0, 2), id.slice(2));
}

/** The ids of the files whose content isn't what they say. */
async function replacedAmong(files: ReadonlyMap<string, string>): Promise<string[]> {
  const replaced = await mapWithConcurrency([...files], AT_ONCE, async ([id, file]) =>
    (await isWhole(id, file)) ? [] : id,
  );
  return replaced.flat();
}

const AT_ONCE = 32;
/** For these, waiting for another thread takes longer than the work. */
const SMALL_BYTES = 64 * 1024;
/** Larger files are read in pieces. With the usual size of these, it takes four times as long. */
const PIECE_BYTES = 256 * 1024;

/** How git begins an object, here with a size of less than ten gigabytes. */
const BEGINNING = /^(?:blob|tree|commit|tag) (0|[1-9]\d{0,9})\0/;

/**
 * False if what is stored is damaged, or another object. One that git can't read would end the whole
 * packing, and a small file can unpack to more than any disk holds.
 */
async function isWhole(id: string, file: string): Promise<boolean> {
  const hash = createHash(algorithmOf(id));
  let taken = 0;
  let length = -1;
  const take = (piece: Buffer) => {
    if (taken === 0) length = lengthOfObject(piece);
    taken += piece.length;
    if (taken > length) throw new Error("this is more than its size says");
    hash.update(piece);
  };
  try {
    const small = await readRegularFileUpTo(file, SMALL_BYTES).catch(() => null);
    const isReadToEnd = small ? unpackSmall(small, take) : await unpackLarge(file, take);
    return isReadToEnd && taken === length && hash.digest("hex") === id;
  } catch {
    return false;
  }
}

/** -1 if no object begins so. */
function lengthOfObject(piece: Buffer): number {
  const [beginning = "", size] = BEGINNING.exec(piece.toString("latin1", 0, 32)) ?? [];
  return size === undefined ? -1 : beginning.length + Number(size);
}

/** False if something follows what was packed. */
function unpackSmall(stored: Buffer, take: (piece: Buffer) => void): boolean {
  // Node's types leave out what this option changes.
  const unpacked: unknown = inflateSync(stored, { info: true });
  const { buffer, engine } = unpacked as { buffer: Buffer; engine: Inflate };
  take(buffer);
  return engine.bytesWritten === stored.length;
}

async function unpackLarge(file: string, take: (piece: Buffer) => void): Promise<boolean> {
  const stored = await openRegularFile(file);
  const pieces = stored.createReadStream({ highWaterMark: PIECE_BYTES });
  const inflate = createInflate({ chunkSize: PIECE_BYTES });
  await pipeline(pieces, inflate, async (content: AsyncIterable<Buffer>) => {
    for await (const piece of content) take(piece);
  });
  return inflate.bytesWritten === pieces.bytesRead;
}

async function makePack(
  folder: string,
  ids: readonly string[],
  from: GitOptions,
  packs: PacksAlone,
): Promise<void> {
  const pack = new PassThrough();
  const making = askGit(folder, ["pack-objects", "--stdout", "--window=0", "-q"], {
    ...from,
    input: ids.map((id) => `${id}\n`).join(""),
    stdoutInto: pack,
  }).finally(() => pack.end());
  // The repository's own settings say who may read the pack. Git compares what it takes in with what
  // it finds, and must not find what an agent has replaced.
  const { GIT_OBJECT_DIRECTORY } = packs.variables;
  const taken = await askGit(folder, ["index-pack", "--stdin"], {
    variables: { GIT_OBJECT_DIRECTORY },
    input: pack,
  });
  // If it has ended early, the other command would wait for a reader. A pipe that closes only now would
  // stop the flow again.
  pack.unpipe().resume();
  const made = await making;
  if (taken.ok) return;
  await removeUnfinished(path.join(GIT_OBJECT_DIRECTORY, "pack"), ids.length);
  required(made);
  required(taken);
}

/** Git leaves what it had of a pack when it failed, and that can fill the disk. */
async function removeUnfinished(folder: string, count: number): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!name.startsWith("tmp_pack_")) continue;
    const file = path.join(folder, name);
    // Another command may be making a pack too.
    if ((await objectCountOf(file).catch(() => null)) === count) await unlink(file).catch(() => {});
  }
}

async function objectCountOf(pack: string): Promise<number> {
  const file = await openRegularFile(pack);
  try {
    const { buffer } = await file.read(Buffer.alloc(12), 0, 12, 0);
    return buffer.readUInt32BE(8);
  } finally {
    await file.close();
  }
}

/**
 * The files of single objects by their ids. A link in place of one of their folders is removed: git's
 * next tidying would delete what it leads to.
 */
async function singleObjects(objects: string): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  for (const entry of await readdir(objects, { withFileTypes: true })) {
    const { name } = entry;
    // On a Mac, git also finds them under names in capitals.
    if (!/^[\da-f]{2}$/i.test(name)) continue;
    const folder = path.join(objects, name);
    if (entry.isSymbolicLink()) await unlink(folder).catch(() => {});
    if (!entry.isDirectory()) continue;
    // Git removes a folder that has become empty.
    const names = await readdir(folder).catch((error) => {
      if (isMissing(error)) return [];
      throw error;
    });
    for (const rest of names) {
      const id = (name + rest).toLowerCase();
      if (FULL_ID.test(id)) files.set(id, path.join(folder, rest));
    }
  }
  return files;
}

interface PacksAlone extends GitOptions {
  variables: { GIT_DIR: string; GIT_OBJECT_DIRECTORY: string };
}

/**
 * Gives `work` the options with which git sees a repository's packs alone, and none of its settings:
 * with those, it could fetch what it lacks. `id` is one of the repository's ids.
 */
export async function withPacksAlone<T>(
  folder: string,
  id: string,
  work: (options: PacksAlone) => Promise<T>,
): Promise<T> {
  const { common } = await gitFoldersOf(folder);
  return await withClosedFolder(async (own) => {
    const packs = path.join(own, "packs");
    await linkPacks(packs, common);
    await mkdir(path.join(own, "refs"));
    const files = {
      HEAD: "ref: refs/heads/none\n",
      config: `[core]\nrepositoryFormatVersion = 1\n[extensions]\nobjectFormat = ${algorithmOf(id)}\n`,
      shallow: await readRegularFile(path.join(common, "shallow"), "utf8").catch(() => ""),
    };
    for (const [name, text] of Object.entries(files)) await writeFile(path.join(own, name), text);
    return await work({ variables: { GIT_DIR: own, GIT_OBJECT_DIRECTORY: packs } });
  });
}

/** Makes a folder in which git finds a repository's packs, and the other repositories that it uses. */
export async function linkPacks(place: string, common: string): Promise<void> {
  const objects = path.join(common, "objects");
  const packs = path.join(objects, "pack");
  await mkdir(packs, { recursive: true });
  await mkdir(path.join(place, "info"), { recursive: true });
  // Windows lets everybody make this kind of link.
  await symlink(packs, path.join(place, "pack"), "junction");
  const others = await readRegularFile(path.join(objects, "info", "alternates"), "utf8").catch(
    () => "",
  );
  const lines = others
    .split("\n")
    .filter((line) => line !== "")
    .map((line) => (/^["#]/.test(line) ? line : path.resolve(objects, line)));
  await writeFile(
    path.join(place, "info", "alternates"),
    lines.map((line) => `${line}\n`).join(""),
  );
}
