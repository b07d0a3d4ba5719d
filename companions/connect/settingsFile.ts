import { isUtf8 } from "node:buffer";
import { mkdir, readlink, realpath, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { isMissing, pause } from "../../main/platform/heldFiles.js";
import { readBytes, replaceUnlessChanged } from "../../main/platform/wholeFiles.js";

/**
 * Settings files of coding tools belong to the user, and the tools write them too. Only our own
 * entries in them change: the text around these stays as it is, byte for byte.
 */

/** The file can't be used. The message is the status that the console shows for the tool. */
export class UnusableSettingsError extends Error {}

/** How long others may keep changing a file, or leave half of one, before a change gives up. */
const PATIENCE_MS = 3000;

/**
 * `change` gets the file's text, undefined when there is none, and answers with the new one, or with
 * undefined when there is nothing to write. It may be asked several times, always about what others
 * have saved by then. False: nothing was written.
 */
export async function changeSettingsFile(
  file: string,
  change: (text: string | undefined) => string | undefined,
): Promise<boolean> {
  const target = await targetOf(file);
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    const isLate = performance.now() > deadline;
    const bytes = await readBytes(target);
    try {
      const text = bytes && textOf(bytes);
      const changed = change(text);
      if (changed === undefined || changed === text) return false;
      await mkdir(dirname(target), { recursive: true });
      if (await replaceUnlessChanged(target, bytes, changed, { mode: await modeOf(target) })) {
        return true;
      }
      if (isLate) throw new Error("another program keeps changing its settings");
    } catch (error) {
      // Somebody may be writing it right now.
      if (isLate || !(error instanceof UnusableSettingsError)) throw error;
    }
    await pause(30);
  }
}

/** Where a link leads is what gets written, also when nothing stands there yet. */
async function targetOf(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  const next = await readlink(file).catch(() => undefined);
  return next === undefined ? file : targetOf(resolve(dirname(file), next));
}

/** In another encoding, letters outside our own entries would be lost on the way back. */
function textOf(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  throw new UnusableSettingsError("unreadable config (it isn't UTF-8 text)");
}

async function modeOf(file: string): Promise<number> {
  try {
    return (await stat(file)).mode & 0o7777;
  } catch (error) {
    if (isMissing(error)) return 0o600;
    throw error;
  }
}
