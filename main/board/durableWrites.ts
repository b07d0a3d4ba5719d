import { randomBytes } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import path from "node:path";
import { JOIN_PREFIX, SAVED_PREFIX } from "../../common/boardTexts.js";
import { errorCodeOf, retryWhileHeld } from "../platform/heldFiles.js";
import { pathPresent } from "./boardPathSafety.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLogCrashLeftoversError } from "./errors.js";

export interface WholeFileOptions {
  /** Default: what the process gives to new files. */
  mode?: number;
  effects?: BoardEffects;
}

export interface ReplaceFileOptions extends WholeFileOptions {
  /** Runs right before each attempt to put the new file in place; when it throws, nothing changes. */
  beforeRename?: () => void | Promise<void>;
}

/** Replaces a file whole: a reader gets the old content or the new, and so does a power cut. */
export async function writeFileAtomic(
  target: string,
  content: string | Uint8Array,
  options: ReplaceFileOptions = {},
): Promise<void> {
  const { beforeRename, effects = realEffects } = options;
  const temporary = await writeTempSynced(target, content, options);
  try {
    await retryWhileHeld(
      async () => {
        await beforeRename?.();
        await effects.files.rename(temporary, target);
      },
      { pauseMs: 20, budgetMs: 2000, clock: effects },
    );
  } catch (error) {
    await removeQuietly(temporary, effects);
    throw error;
  }
  await syncDirectory(path.dirname(target), effects);
}

/**
 * Creates a file that appears only whole, and never over another one. False: something already
 * stood at that name. Of several creators exactly one is told true.
 */
export async function createWholeFile(
  target: string,
  content: string | Uint8Array,
  options: WholeFileOptions = {},
): Promise<boolean> {
  const { effects = realEffects } = options;
  const temporary = await writeTempSynced(target, content, options);
  try {
    await effects.files.link(temporary, target);
    await syncDirectory(path.dirname(target), effects);
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST" || (await pathPresent(target, effects))) return false;
    return await createDirectly(target, content, options);
  } finally {
    await removeQuietly(temporary, effects);
  }
}

/** For disks without hard links. Half a file would count as tampering for good, so it goes again. */
async function createDirectly(
  target: string,
  content: string | Uint8Array,
  options: WholeFileOptions,
): Promise<boolean> {
  try {
    await writeNewFile(target, content, options);
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST") return false;
    throw error;
  }
}

/** The path of a new sibling of `target` that holds the content, flushed to the disk. */
async function writeTempSynced(
  target: string,
  content: string | Uint8Array,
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
  content: string | Uint8Array,
  { mode, effects = realEffects }: WholeFileOptions,
): Promise<void> {
  const handle = await effects.files.open(target, "wx", mode);
  try {
    // The process's mask may have taken bits away from the mode asked for.
    if (mode !== undefined) await handle.chmod(mode);
    await writeAllToHandle(handle, Buffer.from(content));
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
async function syncDirectory(folder: string, effects = realEffects): Promise<void> {
  if (effects.platform === "win32") return;
  try {
    const handle = await effects.files.open(folder, "r");
    await handle.sync().finally(() => handle.close());
  } catch {
    // The write itself stands.
  }
}

/**
 * Appends one line to the log and flushes it. A last line that was never finished is refused: the
 * new record would continue it, and no reader could parse the two. The caller holds the append lock.
 */
export async function appendDurableLine(
  eventPath: string,
  line: string,
  effects = realEffects,
): Promise<void> {
  const bytes = Buffer.from(line.endsWith("\n") ? line : `${line}\n`);
  const handle = await effects.files.open(eventPath, "a");
  try {
    const { size } = await handle.stat();
    if (size > 0 && (await byteAt(eventPath, size - 1, effects)) !== LINE_FEED) {
      throw new EventLogCrashLeftoversError(eventPath, "the last record was never finished");
    }
    await writeAllToHandle(handle, bytes);
    await handle.datasync();
  } finally {
    await handle.close();
  }
}

const LINE_FEED = 0x0a;

async function byteAt(
  file: string,
  position: number,
  effects: BoardEffects,
): Promise<number | undefined> {
  const handle = await effects.files.open(file, "r");
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(1), 0, 1, position);
    return bytesRead === 1 ? buffer[0] : undefined;
  } finally {
    await handle.close();
  }
}

export async function removeQuietly(file: string, effects = realEffects): Promise<void> {
  await effects.files.unlink(file).catch(() => {});
}

/**
 * One text of several warnings about a write that landed. Only the first keeps "Saved, but ".
 */
export function joinWarnings(...warnings: (string | null | undefined)[]): string | undefined {
  const given = warnings.filter((warning) => typeof warning === "string" && warning !== "");
  if (given.length === 0) return undefined;
  return given
    .map((warning, index) =>
      index > 0 && warning?.startsWith(SAVED_PREFIX)
        ? JOIN_PREFIX + warning.slice(SAVED_PREFIX.length)
        : warning,
    )
    .join(" ");
}

/** The result with further warnings joined to its own; the very same result when there are none. */
export function withLandedWarning<Result extends object>(
  result: Result,
  ...warnings: (string | null | undefined)[]
): Result & { warning?: string } {
  const own = "warning" in result && typeof result.warning === "string" ? result.warning : null;
  const warning = joinWarnings(own, ...warnings);
  return warning === undefined ? result : { ...result, warning };
}

/** Each of these texts goes after "Saved, but ". */
export function headBehindText(code: string): string {
  return `the board's head record couldn't be updated (${code}), so the board will ask for Repair before its next change. This change doesn't need to be made again.`;
}

export function rereadFailedText(code: string): string {
  return `the log couldn't be read back to confirm where the record landed (${code}).`;
}

export function packetNotUpdatedText(code: string): string {
  return `the task's file couldn't be updated (${code}), so it may still show its earlier state. The start is on the board's record and doesn't need to be made again.`;
}
