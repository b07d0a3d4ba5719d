/*
 * Turns chosen files into attachments, reading them one after another until the limit is reached.
 * Files that aren't text or can't be read are counted, and names already attached are passed over.
 */
import { ATTACHED_FILE_MAX_BYTES, type AttachedFile, isTextAttachment } from "./attachedSource.js";
import { readBeginning } from "./readBeginning.js";

/** The limit for uploaded files and samples together. */
export const ATTACHED_FILES_MAX = 20;

export interface Uploads {
  files: AttachedFile[];
  skipped: number;
  isFull: boolean;
}

/** Reads the chosen files that can be added to those already attached. */
export async function readUploads(
  chosen: readonly File[],
  attached: readonly AttachedFile[],
): Promise<Uploads> {
  const names = new Set(attached.map(({ name }) => name));
  const uploads: Uploads = { files: [], skipped: 0, isFull: false };
  for (const file of chosen) {
    // Checked before each file, so `isFull` means that a chosen file was left over. Reaching
    // exactly 20 with the last one leaves it false.
    if (names.size >= ATTACHED_FILES_MAX) {
      uploads.isFull = true;
      break;
    }
    if (!isTextAttachment(file.name, file.type)) uploads.skipped += 1;
    else if (!names.has(file.name)) {
      try {
        const read = await readBeginning(file, ATTACHED_FILE_MAX_BYTES);
        uploads.files.push({ name: file.name, ...read });
        names.add(file.name);
      } catch {
        uploads.skipped += 1;
      }
    }
  }
  return uploads;
}
