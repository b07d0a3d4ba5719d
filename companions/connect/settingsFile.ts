import { isUtf8 } from "node:buffer";
import { mkdir, readlink, realpath, rmdir, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { errorCodeOf, isMissing, pause } from "../../main/platform/heldFiles.js";
import { readBytes, replaceUnlessChanged } from "../../main/platform/wholeFiles.js";

/**
 * Changes the settings files of coding tools, which belong to the user and are also written by the
 * tools. Only Ostrand's own entries are changed; the rest of the text stays identical.
 */

/** The file can't be used. The console shows the message as the tool's status. */
export class UnusableSettingsError extends Error {}

/** The file's text can't be parsed. The message says why. */
export class UnreadableTextError extends UnusableSettingsError {}

/** How long to retry while others keep changing the file or have written only part of it. */
const PATIENCE_MS = 3000;

/**
 * Gets the file's text, or undefined when it doesn't exist, and returns the new text, or undefined to
 * leave it. It may be called several times with newer versions. `isLate` means that nobody is still
 * writing this version.
 */
type Change = (text: string | undefined, isLate: boolean) => string | undefined;

/**
 * Returns false when nothing was written. `lock` is the folder that exists while the file's own
 * program writes it.
 */
export async function changeSettingsFile(
  file: string,
  change: Change,
  lock?: string,
): Promise<boolean> {
  const target = await targetOf(file);
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    const isLate = performance.now() > deadline;
    const state = lock === undefined ? "missing" : await takeLock(lock);
    // A program that was killed leaves its lock behind.
    if (state === "held" && !isLate) {
      await pause(30);
      continue;
    }
    try {
      const bytes = await readBytes(target);
      const text = bytes && textOf(bytes);
      const changed = change(text, isLate);
      if (changed === undefined || changed === text) return false;
      await mkdir(dirname(target), { recursive: true });
      if (await replaceUnlessChanged(target, bytes, changed, { mode: await modeOf(target) })) {
        return true;
      }
      if (isLate) throw new Error("another program keeps changing its settings");
    } catch (error) {
      // Somebody may be writing the file at this moment.
      if (isLate || !(error instanceof UnusableSettingsError)) throw withFile(error, target);
    } finally {
      if (lock !== undefined && state === "taken") await rmdir(lock).catch(() => {});
    }
    await pause(30);
  }
}

/** `missing` if there can't be a lock, perhaps because the file's folder doesn't exist yet. */
async function takeLock(lock: string): Promise<"taken" | "held" | "missing"> {
  try {
    await mkdir(lock);
    return "taken";
  } catch (error) {
    return errorCodeOf(error) === "EEXIST" ? "held" : "missing";
  }
}

function withFile(error: unknown, file: string): unknown {
  return error instanceof UnreadableTextError
    ? new UnusableSettingsError(`unreadable config (${file}: ${error.message})`)
    : error;
}

/** Throws what `changeSettingsFile` would throw, and writes nothing. */
export async function tryChange(file: string, change: Change): Promise<void> {
  await changeSettingsFile(file, (text, isLate) => {
    change(text, isLate);
    return undefined;
  });
}

/** Follows links, even if the target doesn't exist yet. */
async function targetOf(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  const next = await readlink(file).catch(() => undefined);
  return next === undefined ? file : targetOf(resolve(dirname(file), next));
}

/** Refuses other encodings, because writing the file back would damage letters in it. */
function textOf(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  throw new UnreadableTextError("it isn't UTF-8 text");
}

async function modeOf(file: string): Promise<number> {
  try {
    return (await stat(file)).mode & 0o7777;
  } catch (error) {
    if (isMissing(error)) return 0o600;
    throw error;
  }
}
