import { createHash } from "node:crypto";
import { closeSync, constants, fstatSync, openSync, readFileSync, type Stats } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";

/**
 * Reads files that an agent may have written. An agent can replace a file with a named pipe or a
 * link to a device, and ordinary reading would wait for it forever. Four such reads block all file
 * access of the process, and a single one keeps it from ending.
 */

/** Opens a file, for reading unless `flags` says otherwise. */
export async function openRegularFile(
  file: string,
  flags: number = constants.O_RDONLY,
): Promise<FileHandle> {
  const handle = await open(file, flags | WITHOUT_WAITING);
  try {
    refuseSpecialFile(await handle.stat(), file);
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}

export function readRegularFile(file: string): Promise<Buffer>;
export function readRegularFile(file: string, encoding: "utf8"): Promise<string>;
export async function readRegularFile(file: string, encoding?: "utf8"): Promise<Buffer | string> {
  const handle = await openRegularFile(file);
  try {
    return await handle.readFile(encoding);
  } finally {
    await handle.close();
  }
}

/** The last bytes of the file as text, or all of it when it is shorter. */
export async function readRegularFileEnd(file: string, maxBytes: number): Promise<string> {
  const handle = await openRegularFile(file);
  try {
    const { size } = await handle.stat();
    const start = Math.max(0, size - maxBytes);
    const { buffer, bytesRead } = await handle.read(
      Buffer.alloc(size - start),
      0,
      size - start,
      start,
    );
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** Rejects with the code EFBIG when the file is larger, without reading further. */
export async function readRegularFileUpTo(file: string, maxBytes: number): Promise<Buffer> {
  const handle = await openRegularFile(file);
  try {
    return await readOpenFileUpTo(handle, file, maxBytes);
  } finally {
    await handle.close();
  }
}

const PART_BYTES = 64 * 1024;

/** The same for an open file, from its beginning. */
export async function readOpenFileUpTo(
  handle: FileHandle,
  file: string,
  maxBytes: number,
): Promise<Buffer> {
  const parts: Buffer[] = [];
  // A stream would leave a listener on the open file, which may be read again and again.
  for (let size = 0; size <= maxBytes; ) {
    const part = Buffer.allocUnsafe(Math.min(maxBytes + 1 - size, PART_BYTES));
    const { bytesRead } = await handle.read(part, 0, part.length, size);
    if (bytesRead === 0) return Buffer.concat(parts);
    parts.push(part.subarray(0, bytesRead));
    size += bytesRead;
  }
  const reason = `${file} is larger than ${Math.round(maxBytes / 1024 / 1024)} MB`;
  throw Object.assign(new Error(reason), { code: "EFBIG" });
}

/**
 * The SHA-256 of the file's content. Null when the file is longer than `atMost`, even if it only
 * grows while it is read.
 */
export async function hashRegularFile(
  file: string,
  { atMost = Number.POSITIVE_INFINITY, flags }: { atMost?: number; flags?: number } = {},
): Promise<{ size: number; sha256: string | null }> {
  const handle = await openRegularFile(file, flags);
  try {
    let { size } = await handle.stat();
    if (size > atMost) return { size, sha256: null };
    const hash = createHash("sha256");
    const part = Buffer.allocUnsafe(Math.min(size + 1, 1024 * 1024));
    for (size = 0; size <= atMost; ) {
      const { bytesRead } = await handle.read(part, 0, part.length);
      if (bytesRead === 0) return { size, sha256: hash.digest("hex") };
      size += bytesRead;
      hash.update(part.subarray(0, bytesRead));
    }
    return { size, sha256: null };
  } finally {
    await handle.close();
  }
}

/** Creates the file if it doesn't exist. */
export async function appendToRegularFile(file: string, text: string): Promise<void> {
  const { O_APPEND, O_CREAT, O_WRONLY } = constants;
  const handle = await openRegularFile(file, O_APPEND | O_CREAT | O_WRONLY);
  try {
    await handle.appendFile(text);
  } finally {
    await handle.close();
  }
}

/** The caller must close the descriptor. */
function openRegularFileSync(file: string): number {
  const descriptor = openSync(file, constants.O_RDONLY | WITHOUT_WAITING);
  try {
    refuseSpecialFile(fstatSync(descriptor), file);
    return descriptor;
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}

export function readRegularFileSync(file: string): Buffer {
  const descriptor = openRegularFileSync(file);
  try {
    return readFileSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

export function readRegularTextSync(file: string): string {
  return readRegularFileSync(file).toString();
}

/** Windows has no such flag, and no named pipes among its files. */
const WITHOUT_WAITING = constants.O_NONBLOCK ?? 0;

/** Folders are accepted here, because reading one fails anyway, with a code that callers know. */
function refuseSpecialFile(status: Stats, file: string): void {
  if (status.isFile() || status.isDirectory()) return;
  throw Object.assign(new Error(`${file} is not a regular file`), { code: "EFTYPE" });
}
