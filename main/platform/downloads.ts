/*
 * Streams a web response into a file and reports expected failures as a result instead of
 * throwing. One timer covers the whole exchange: it starts before the request, and each chunk that
 * `saveBody` receives restarts it. Errors while saving travel up as `NotSaved`, which keeps them
 * apart from failures of the connection. Files can be hashed separately, also as a stream.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { readWithin } from "../../common/lib/boundedFetch.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { transportFailure } from "../../common/lib/transportFailure.js";
import { isSet } from "../../common/product.js";
import { removeQuietly, writeAllToHandle } from "./wholeFiles.js";

interface DownloadOptions {
  maxBytes: number;
  /** How long the server may send nothing. The whole download may take any time. */
  idleMs: number;
  /** Default: readable by the owner only. */
  mode?: number;
  headers?: Record<string, string>;
  /** Removed from error messages. */
  secrets?: readonly string[];
  fetch?: typeof globalThis.fetch;
  onProgress?(receivedBytes: number): void;
}

export type DownloadResult =
  | { ok: true; size: number; headers: Headers }
  /** The server answered with an error or a redirect. `text` is the beginning of its answer. */
  | { ok: false; reason: "refused"; status: number; statusText: string; text: string }
  | {
      ok: false;
      reason: "unreachable" | "broken_off" | "too_long" | "write_failed";
      message: string;
    };

const REFUSAL_MAX_BYTES = 64 * 1024;

/**
 * Downloads an address to a file and replaces an existing one. A failed download leaves no file.
 */
export async function downloadToFile(
  url: string,
  file: string,
  options: DownloadOptions,
): Promise<DownloadResult> {
  const { idleMs, headers = {}, secrets = [], fetch = globalThis.fetch } = options;
  const abort = new AbortController();
  const idle = setTimeout(() => abort.abort(), idleMs);
  let answered = false;
  try {
    if (!isSet(url)) throw new Error("This build of Ostrand has no address for this service.");
    // Redirects aren't followed: a 302 isn't `ok`, so it is returned as refused.
    const response = await fetch(url, { headers, redirect: "manual", signal: abort.signal });
    if (!response.ok) {
      const { status, statusText } = response;
      const { text } = await readWithin(response, REFUSAL_MAX_BYTES);
      return { ok: false, reason: "refused", status, statusText, text };
    }
    // From here on, a lost connection means "broken_off" instead of "unreachable".
    answered = true;
    const size = await saveBody(response, file, options, () => idle.refresh());
    return { ok: true, size, headers: response.headers };
  } catch (error) {
    if (error instanceof NotSaved) {
      return { ok: false, reason: error.reason, message: error.message };
    }
    // Only the idle timer aborts, so this tells a silent server from other failures. With an
    // `idleMs` of 30000, the message says 30 s.
    const message = abort.signal.aborted
      ? `The server sent nothing for ${idleMs / 1000} s.`
      : transportFailure(error).message;
    const reason = answered ? "broken_off" : "unreachable";
    return { ok: false, reason, message: serviceWords(message, secrets) };
  } finally {
    clearTimeout(idle);
  }
}

/** The connection worked, but the content couldn't be saved. */
class NotSaved extends Error {
  constructor(
    readonly reason: "too_long" | "write_failed",
    message: string,
  ) {
    super(message);
  }
}

async function saveBody(
  response: Response,
  file: string,
  { maxBytes, mode = 0o600, onProgress }: DownloadOptions,
  onChunk: () => void,
): Promise<number> {
  const notWritten = (error: unknown) => {
    throw new NotSaved("write_failed", errorMessageOf(error));
  };
  await mkdir(path.dirname(file), { recursive: true }).catch(notWritten);
  // An old file is removed only after the server has accepted the request, so a refusal leaves it
  // in place. It must go first because "wx" fails if the path exists, and `mode` applies only to a
  // newly created file.
  await removeQuietly(file);
  const handle = await open(file, "wx", mode).catch(notWritten);
  let size = 0;
  try {
    for await (const chunk of response.body ?? []) {
      onChunk();
      size += chunk.length;
      // Checked before writing, so the file never exceeds the limit. With a limit of 10, chunks of
      // 6 and 4 bytes pass, and one more byte fails.
      if (size > maxBytes) throw new NotSaved("too_long", `It is longer than ${maxBytes} bytes.`);
      await writeAllToHandle(handle, chunk).catch(notWritten);
      onProgress?.(size);
    }
    await handle.close();
    return size;
  } catch (error) {
    // A second error here is ignored, so that the caller gets the one that stopped the download.
    await handle.close().catch(() => {});
    await removeQuietly(file);
    throw error;
  }
}

/** As lower-case hexadecimal digits. Works for files of any length. */
export async function hashOfFile(file: string, algorithm: "sha256" | "sha512"): Promise<string> {
  const hash = createHash(algorithm);
  // Reads piece by piece, so the file never has to fit into memory. A read error rejects.
  await pipeline(createReadStream(file), hash);
  return hash.digest("hex");
}
