import { randomBytes } from "node:crypto";
import { createReadStream, renameSync, statSync } from "node:fs";
import { type FileHandle, readdir } from "node:fs/promises";
import path from "node:path";
import { type FileEffects, realFileEffects } from "./fileEffects.js";
import { errorCodeOf, isMissing, retryWhileHeld } from "./heldFiles.js";
import { readRegularFile, readRegularFileSync } from "./regularFiles.js";

/** As a whole, or as it comes. */
type FileContent = string | Uint8Array | AsyncIterable<Uint8Array>;

interface WholeFileOptions {
  /** Default: what the process gives to new files. */
  mode?: number;
  effects?: FileEffects;
}

/** Replaces a file whole: a reader gets the old content or the new, and so does a power cut. */
export async function writeFileAtomic(
  target: string,
  content: string | Uint8Array,
  options: WholeFileOptions = {},
): Promise<void> {
  const { effects = realFileEffects } = options;
  await putInPlace(target, content, options, async (temporary) => {
    await effects.files.rename(temporary, target);
    return true;
  });
}

/**
 * Replaces a file only while it still holds the bytes that were read (undefined: there was no
 * file). False: somebody else's change landed in between, and stays.
 */
export async function replaceUnlessChanged(
  target: string,
  bytesAsRead: Uint8Array | undefined,
  content: string | Uint8Array,
  options: WholeFileOptions = {},
): Promise<boolean> {
  if (bytesAsRead === undefined) return createWholeFile(target, content, options);
  return putInPlace(target, content, options, async (temporary) => {
    // Both in one turn: another program has no time to save anything in between.
    if (!holdsBytes(target, bytesAsRead)) return false;
    renameSync(temporary, target);
    return true;
  });
}

function holdsBytes(file: string, bytes: Uint8Array): boolean {
  try {
    const { ino, size } = statSync(file);
    if (size !== bytes.length || !readRegularFileSync(file).equals(bytes)) return false;
    // Reading takes longer than looking, and others replace files whole as well.
    return statSync(file).ino === ino;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

/** Writes the new file beside the old one, and lets `place` put it there once nobody holds the old. */
async function putInPlace(
  target: string,
  content: string | Uint8Array,
  options: WholeFileOptions,
  place: (temporary: string) => Promise<boolean>,
): Promise<boolean> {
  const { effects = realFileEffects } = options;
  const temporary = await writeTempSynced(target, content, options);
  let placed = false;
  try {
    const patience = { pauseMs: 20, budgetMs: 2000, clock: effects };
    placed = await retryWhileHeld(() => place(temporary), patience);
  } finally {
    if (!placed) await removeQuietly(temporary, effects);
  }
  if (placed) await syncDirectory(path.dirname(target), effects);
  return placed;
}

/** undefined: there is no such file. */
export async function readBytes(file: string): Promise<Buffer | undefined> {
  try {
    return await readRegularFile(file);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/** The names in a folder; none when there is no such folder. */
export async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

/**
 * Creates a file that appears only whole, and never over another one. False: something already
 * stood at that name. Of several creators exactly one is told true.
 */
export async function createWholeFile(
  target: string,
  content: FileContent,
  options: WholeFileOptions = {},
): Promise<boolean> {
  const temporary = await writeTempSynced(target, content, options);
  try {
    return await placeNewFile(temporary, target, options.effects);
  } finally {
    await removeQuietly(temporary, options.effects);
  }
}

/**
 * Lets a finished file appear under another name of its folder too, unless something stands there:
 * then it answers false. The first name stays the caller's to remove.
 */
export async function placeNewFile(
  finished: string,
  target: string,
  effects = realFileEffects,
): Promise<boolean> {
  try {
    await effects.files.link(finished, target);
    await syncDirectory(path.dirname(target), effects);
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST" || (await pathPresent(target, effects))) return false;
    return await copyNewFile(finished, target, effects);
  }
}

/** For disks without hard links. Half a file would count as tampering for good, so it goes again. */
async function copyNewFile(source: string, target: string, effects: FileEffects): Promise<boolean> {
  try {
    const { mode } = await effects.files.stat(source);
    await writeNewFile(target, createReadStream(source), { mode: mode & 0o777, effects });
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST") return false;
    throw error;
  }
}

/** The path of a new sibling of `target` that holds the content, flushed to the disk. */
export async function writeTempSynced(
  target: string,
  content: FileContent,
  options: WholeFileOptions = {},
): Promise<string> {
  const temporary = temporarySibling(target);
  await writeNewFile(temporary, content, options);
  return temporary;
}

/**
 * The name of a short-lived file beside `target`. Every program that writes the board sweeps
 * abandoned files by this form.
 */
export function temporarySibling(target: string): string {
  return `${target}.tmp-${process.pid}-${randomBytes(4).toString("hex")}`;
}

async function writeNewFile(
  target: string,
  content: FileContent,
  { mode, effects = realFileEffects }: WholeFileOptions,
): Promise<void> {
  const handle = await effects.files.open(target, "wx", mode);
  try {
    // The process's mask may have taken bits away from the mode asked for.
    if (mode !== undefined) await handle.chmod(mode);
    const isWhole = typeof content === "string" || content instanceof Uint8Array;
    for await (const bytes of isWhole ? [Buffer.from(content)] : content) {
      await writeAllToHandle(handle, bytes);
    }
    await handle.sync();
    await handle.close();
  } catch (error) {
    await handle.close().catch(() => {});
    await removeQuietly(target, effects);
    throw error;
  }
}

export async function writeAllToHandle(handle: FileHandle, bytes: Uint8Array): Promise<void> {
  let written = 0;
  while (written < bytes.length) {
    const { bytesWritten } = await handle.write(bytes, written, bytes.length - written);
    written += bytesWritten;
  }
}

/** Makes a rename or link inside the folder survive a power cut, where the platform can. */
async function syncDirectory(folder: string, effects = realFileEffects): Promise<void> {
  if (effects.platform === "win32") return;
  try {
    const handle = await effects.files.open(folder, "r");
    await handle.sync().finally(() => handle.close());
  } catch {
    // The write itself stands.
  }
}

export async function removeQuietly(file: string, effects = realFileEffects): Promise<void> {
  await effects.files.unlink(file).catch(() => {});
}

/** Anything at that name, a link to nowhere too. */
export async function pathPresent(target: string, effects = realFileEffects): Promise<boolean> {
  try {
    await effects.files.lstat(target);
    return true;
  } catch {
    return false;
  }
}
