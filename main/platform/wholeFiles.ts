import { randomBytes } from "node:crypto";
import { createReadStream, renameSync, statSync } from "node:fs";
import { type FileHandle, readdir } from "node:fs/promises";
import path from "node:path";
import { type FileEffects, realFileEffects } from "./fileEffects.js";
import { errorCodeOf, isMissing, retryWhileHeld } from "./heldFiles.js";
import { readRegularFile, readRegularFileSync } from "./regularFiles.js";

/** A complete value, or a stream. */
type FileContent = string | Uint8Array | AsyncIterable<Uint8Array>;

interface WholeFileOptions {
  /** Default: the system's usual mode for new files. */
  mode?: number;
  effects?: FileEffects;
}

/**
 * Replaces a file in one step. Readers see either the old or the new content, even after a power
 * failure.
 */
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
 * Replaces a file only if it still contains the bytes that were read. Undefined means that it
 * didn't exist. False when somebody else changed it meanwhile; their change stays.
 */
export async function replaceUnlessChanged(
  target: string,
  bytesAsRead: Uint8Array | undefined,
  content: string | Uint8Array,
  options: WholeFileOptions = {},
): Promise<boolean> {
  if (bytesAsRead === undefined) return createWholeFile(target, content, options);
  return putInPlace(target, content, options, async (temporary) => {
    // Both calls are synchronous, which leaves other programs almost no time for a change in
    // between.
    if (!holdsBytes(target, bytesAsRead)) return false;
    renameSync(temporary, target);
    return true;
  });
}

function holdsBytes(file: string, bytes: Uint8Array): boolean {
  try {
    const { ino, size } = statSync(file);
    if (size !== bytes.length || !readRegularFileSync(file).equals(bytes)) return false;
    // Reading takes a while, during which somebody may have replaced the file.
    return statSync(file).ino === ino;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

/**
 * Writes a new file beside the old one. `place` then moves it, and is retried while another program
 * has the old file open.
 */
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

/** Undefined when the file doesn't exist. */
export async function readBytes(file: string): Promise<Buffer | undefined> {
  try {
    return await readRegularFile(file);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/** The names in a folder; empty when the folder doesn't exist. */
export async function namesInFolder(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}

/**
 * Creates a complete file without replacing an existing one. False when the name was taken. If
 * several callers try at once, only one gets true.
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
 * Gives a finished file a second name in its folder. Returns false when that name is taken. The
 * caller removes the first name.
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

/**
 * For disks without hard links. A partial copy is deleted, because it would later look like
 * tampering.
 */
async function copyNewFile(source: string, target: string, effects: FileEffects): Promise<boolean> {
  try {
    const { mode } = await effects.files.stat(source);
    await writeNewFile(target, contentOf(source), { mode: mode & 0o777, effects });
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST") return false;
    throw error;
  }
}

/** Opens the file only when somebody reads it. */
async function* contentOf(file: string): AsyncIterable<Uint8Array> {
  yield* createReadStream(file);
}

/** Writes the content to a new file beside `target`, flushes it to disk and returns its path. */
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
 * The name for a temporary file beside `target`. All programs that write to a board recognise
 * abandoned files by this pattern.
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
    // The system may have removed some of the requested permissions.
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

/** Makes a rename or link in the folder survive a power failure, where the system supports that. */
async function syncDirectory(folder: string, effects = realFileEffects): Promise<void> {
  if (effects.platform === "win32") return;
  try {
    const handle = await effects.files.open(folder, "r");
    await handle.sync().finally(() => handle.close());
  } catch {
    // The file itself was written.
  }
}

export async function removeQuietly(file: string, effects = realFileEffects): Promise<void> {
  await effects.files.unlink(file).catch(() => {});
}

/** Whether anything has this name, even a broken link. */
export async function pathPresent(target: string, effects = realFileEffects): Promise<boolean> {
  try {
    await effects.files.lstat(target);
    return true;
  } catch {
    return false;
  }
}
