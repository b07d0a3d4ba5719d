/**
 * Small files that only this operator on this machine can open: tokens, API keys and drafts. Files
 * are replaced as a whole, so readers never see a partial one.
 */
import { lstat, mkdir, readdir, unlink, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { Secrets } from "../platform/desktop.js";
import { type FileEffects, realFileEffects } from "../platform/fileEffects.js";
import { errorCodeOf, isHeldHandleCode } from "../platform/heldFiles.js";
import { readBytes, writeFileAtomic } from "../platform/wholeFiles.js";

/** Readable and writable by this user only. */
const OWN_FILE = 0o600;

export const STORE_UNAVAILABLE_MESSAGE =
  "OS keystore unavailable. On Linux, install libsecret-1 (gnome-keyring). On Windows / macOS this should not happen — please file a bug.";

export type SealedContent =
  | { state: "missing" }
  | { state: "read"; text: string }
  /** The key store works, but the content can't be decrypted. It is lost for good. */
  | { state: "damaged" }
  /** The content may be readable later, so the file must not be replaced. */
  | { state: "out_of_reach"; reason: "unavailable" | "write_failed"; message: string };

export async function readSealed(file: string, secrets: Secrets): Promise<SealedContent> {
  let bytes: Buffer | undefined;
  try {
    bytes = await readBytes(file);
  } catch (error) {
    return { state: "out_of_reach", reason: "write_failed", message: errorMessageOf(error) };
  }
  if (!bytes?.length) return { state: "missing" };
  try {
    return { state: "read", text: await secrets.unseal(bytes) };
  } catch {
    if (await secrets.available()) return { state: "damaged" };
    return { state: "out_of_reach", reason: "unavailable", message: STORE_UNAVAILABLE_MESSAGE };
  }
}

export async function writeSealed(file: string, text: string, secrets: Secrets): Promise<void> {
  await writeOwnFile(file, await secrets.seal(text));
}

/**
 * Replaces one of the account's files. If another program keeps it open, it is overwritten in place
 * as a last resort: a new token must not be lost because of a virus scanner.
 */
export async function writeOwnFile(
  file: string,
  content: string | Uint8Array,
  effects: FileEffects = realFileEffects,
): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  try {
    await writeFileAtomic(file, content, { mode: OWN_FILE, effects });
  } catch (error) {
    if (!isHeldHandleCode(errorCodeOf(error))) throw error;
    await writeFile(file, content, { mode: OWN_FILE });
  }
}

/**
 * Removes the file and anything that interrupted writes left beside it. True when all of it is
 * certainly gone.
 */
export async function removeOwnFile(file: string): Promise<boolean> {
  const folder = dirname(file);
  const isLeftover = (name: string) => name.startsWith(`${basename(file)}.tmp-`);
  const names = await readdir(folder).catch(() => []);
  const targets = [file, ...names.filter(isLeftover).map((name) => join(folder, name))];
  await Promise.all(targets.map((target) => unlink(target).catch(() => {})));
  const absent = await Promise.all(targets.map(isProvenAbsent));
  return absent.every(Boolean);
}

/** Only an explicit "no such file" counts, because any other error may hide an existing file. */
export async function isProvenAbsent(file: string): Promise<boolean> {
  try {
    await lstat(file);
    return false;
  } catch (error) {
    return errorCodeOf(error) === "ENOENT";
  }
}
