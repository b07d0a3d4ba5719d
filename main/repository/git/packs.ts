import { createHash } from "node:crypto";
import { mkdir, readdir, symlink, unlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { deflate, deflateSync, inflate, inflateSync } from "node:zlib";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { withClosedFolder } from "../../platform/closedFolder.js";
import { isMissing } from "../../platform/heldFiles.js";
import { readRegularFile, readRegularFileUpTo } from "../../platform/regularFiles.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { FULL_ID } from "./headCommit.js";
import { algorithmOf, objectIds } from "./objectIds.js";
import { type GitOptions, runGit } from "./runner.js";

/**
 * An agent that may commit can replace and delete whatever git has stored in a file of its own, and git
 * doesn't compare an object with its id when it reads it. Packs are closed to agents, and git prefers
 * them. So objects are taken into packs before an agent starts. `trueObjects.ts` tells whether a commit
 * lies there.
 */

/** One after the other, so that no object is packed twice. */
const packing = createKeyedQueue();

/**
 * Packs what lies in no pack yet, unless its content isn't what its id says. `singles` is another
 * folder with such objects; by default, they are the repository's own.
 */
export async function takeIntoPacks(folder: string, singles?: string): Promise<void> {
  const { common } = await gitFoldersOf(folder);
  await packing.run(common, async () => {
    const files = await singleObjects(singles ?? path.join(common, "objects"));
    if (files.size === 0) return;
    const ids = [...files.keys()];
    await withPacksAlone(folder, ids[0] ?? "", async (packs) => {
      const packed = required(await objectIds(folder, ids, packs));
      const others = [...files].filter((_, at) => packed[at] === null);
      let entries: Buffer[] = [];
      for (let at = 0; at < others.length; at += AT_ONCE) {
        const some = others.slice(at, at + AT_ONCE);
        const small = await Promise.all(some.map(([, file]) => textOf(file, SMALL_BYTES)));
        for (const [index, [id, file]] of some.entries()) {
          // Large ones are read one after the other, since an agent chooses how many there are.
          const stored = small[index] ?? (await textOf(file, SINGLE_MAX_BYTES));
          const entry = stored && (await packEntry(id, stored));
          if (entry) entries.push(entry);
        }
        const isLast = at + AT_ONCE >= others.length;
        if (!isLast && sizeOf(entries) < PACK_BYTES) continue;
        if (entries.length > 0) await writePack(folder, entries, packs);
        entries = [];
      }
    });
  });
}

const AT_ONCE = 32;
/** Packs are made in memory. A large file can need more. */
const PACK_BYTES = 64 * 1024 * 1024;

function sizeOf(entries: readonly Buffer[]): number {
  return entries.reduce((sum, { length }) => sum + length, 0);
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

/** Git puts larger files into packs at once. */
const SINGLE_MAX_BYTES = 520 * 1024 * 1024;
/** For these, waiting for another thread takes longer than the work. */
const SMALL_BYTES = 64 * 1024;

/** Null if it is larger, or can't be read. */
function textOf(file: string, atMost: number): Promise<Buffer | null> {
  return readRegularFileUpTo(file, atMost).catch(() => null);
}

/** In the order of the numbers that packs have for them. */
const KINDS = ["commit", "tree", "blob", "tag"];

/** How a pack holds an object. Null if what is stored is damaged, or another object. */
async function packEntry(id: string, stored: Buffer): Promise<Buffer | null> {
  const [read, write] =
    stored.length <= SMALL_BYTES
      ? [inflateSync, deflateSync]
      : [promisify(inflate), promisify(deflate)];
  try {
    const whole = await read(stored, { maxOutputLength: SINGLE_MAX_BYTES });
    if (createHash(algorithmOf(id)).update(whole).digest("hex") !== id) return null;
    const kind = KINDS.indexOf(whole.toString("latin1", 0, whole.indexOf(" "))) + 1;
    const content = whole.subarray(whole.indexOf(0) + 1);
    return Buffer.concat([entryHead(kind, content.length), await write(content, { level: 1 })]);
  } catch {
    return null;
  }
}

/** The kind and the size, with the lowest bits first. The highest bit says that more follow. */
function entryHead(kind: number, size: number): Buffer {
  const bytes = [(kind << 4) | (size & 15)];
  for (let rest = Math.floor(size / 16); rest > 0; rest = Math.floor(rest / 128)) {
    bytes[bytes.length - 1] = (bytes.at(-1) ?? 0) | 128;
    bytes.push(rest % 128);
  }
  return Buffer.from(bytes);
}

async function writePack(
  folder: string,
  entries: readonly Buffer[],
  { variables, hash }: PacksAlone,
): Promise<void> {
  const head = Buffer.from("PACK\0\0\0\x02\0\0\0\0", "latin1");
  head.writeUInt32BE(entries.length, 8);
  const pack = Buffer.concat([head, ...entries]);
  const input = Buffer.concat([pack, createHash(hash).update(pack).digest()]);
  // The repository's own settings say who may read the pack. Git compares what it takes in with what
  // it finds, and must not find what an agent has replaced.
  const { GIT_OBJECT_DIRECTORY } = variables;
  await runGit(folder, ["index-pack", "--stdin"], { variables: { GIT_OBJECT_DIRECTORY }, input });
}

interface PacksAlone extends GitOptions {
  variables: { GIT_DIR: string; GIT_OBJECT_DIRECTORY: string };
  hash: "sha1" | "sha256";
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
    const hash = algorithmOf(id);
    await linkPacks(packs, common);
    await mkdir(path.join(own, "refs"));
    const files = {
      HEAD: "ref: refs/heads/none\n",
      config: `[core]\nrepositoryFormatVersion = 1\n[extensions]\nobjectFormat = ${hash}\n`,
      shallow: await readRegularFile(path.join(common, "shallow"), "utf8").catch(() => ""),
    };
    for (const [name, text] of Object.entries(files)) await writeFile(path.join(own, name), text);
    return await work({ variables: { GIT_DIR: own, GIT_OBJECT_DIRECTORY: packs }, hash });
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
