import { createWholeFile, writeFileAtomic } from "../board/durableWrites.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";

class ChangedMeanwhile extends Error {}

/**
 * Replaces a file only while it still holds the bytes that were read (undefined: there was no
 * file). False: somebody else's change landed in between, and stays.
 */
export async function replaceUnlessChanged(
  file: string,
  bytesAsRead: Uint8Array | undefined,
  content: string,
): Promise<boolean> {
  if (bytesAsRead === undefined) return createWholeFile(file, content);
  const beforeRename = async () => {
    if (!(await readBytes(file))?.equals(bytesAsRead)) throw new ChangedMeanwhile();
  };
  try {
    await writeFileAtomic(file, content, { beforeRename });
    return true;
  } catch (error) {
    if (error instanceof ChangedMeanwhile) return false;
    throw error;
  }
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
