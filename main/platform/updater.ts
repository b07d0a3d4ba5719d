import { stat } from "node:fs/promises";
import { join } from "node:path";
import { boundedFetch } from "../../common/lib/boundedFetch.js";
import { parseJson } from "../../common/lib/json.js";
import { downloadToFile, hashOfFile } from "./downloads.js";
import { readEd25519Key } from "./ed25519.js";
import { isPrivateAddress } from "./parseUrl.js";
import { startDetachedProgram } from "./processes.js";
import { chooseRelease, type Release } from "./releaseManifest.js";
import { removeQuietly } from "./wholeFiles.js";

export type { Release } from "./releaseManifest.js";

export interface UpdateSource {
  /** The address of a folder. */
  feedUrl: string;
  /** The public key with which every release must be signed. */
  key: string;
  currentVersion: string;
  isPackaged: boolean;
  /** Where a release is kept until it is installed. */
  downloadFolder: string;
}

type VerificationFailureCode = "ERR_UPDATER_INVALID_SIGNATURE" | "ERR_CHECKSUM_MISMATCH";

/** The downloaded data isn't what the maker signed. */
export class UpdateNotVerified extends Error {
  constructor(readonly code: VerificationFailureCode) {
    super(code);
  }
}

const FEED_TIMEOUT_MS = 15_000;
const FEED_MAX_BYTES = 1024 * 1024;
const DOWNLOAD_IDLE_MS = 60_000;

/** The newest release for this system, or null when the running one is up to date. */
export async function findRelease(source: UpdateSource): Promise<Release | null> {
  const feedUrl = source.feedUrl.replace(/\/?$/, "/");
  requireSafeAddress(feedUrl, source);
  const key = readEd25519Key(source.key);
  if (!key) throw new Error("The key for updates is no Ed25519 key.");
  const answer = await boundedFetch(
    `${feedUrl}releases.json`,
    { method: "GET" },
    { timeoutMs: FEED_TIMEOUT_MS, maxBytes: FEED_MAX_BYTES },
  );
  if (!answer.answered) throw new Error(answer.message);
  if (!answer.ok) throw new Error(`The feed answered ${answer.status} ${answer.statusText}.`);
  if (answer.tooLong) throw new Error("The feed is longer than it can be.");
  // A network's login page may answer in place of the feed. That must not be reported as a forged
  // release.
  if (parseJson(answer.text) === undefined)
    throw new Error("Something else answered for the feed.");
  const release = chooseRelease(answer.text, {
    feedUrl,
    key,
    currentVersion: source.currentVersion,
    system: `${process.platform}-${process.arch}`,
  });
  if (release === undefined) throw new UpdateNotVerified("ERR_UPDATER_INVALID_SIGNATURE");
  return release;
}

/** Downloads and verifies the installer, and returns its path. */
export async function downloadRelease(
  { file }: Release,
  { downloadFolder }: Pick<UpdateSource, "downloadFolder">,
  onProgress: (percent: number) => void,
): Promise<string> {
  const name = process.platform === "win32" ? "ostrand-update.exe" : "ostrand-update";
  const target = join(downloadFolder, name);
  const result = await downloadToFile(file.url, target, {
    maxBytes: file.size,
    idleMs: DOWNLOAD_IDLE_MS,
    mode: 0o700,
    onProgress: (received) => onProgress((received / file.size) * 100),
  });
  if (!result.ok) {
    if (result.reason === "too_long") throw new UpdateNotVerified("ERR_CHECKSUM_MISMATCH");
    const refusal = result.reason === "refused" && `The feed answered ${result.status}.`;
    throw new Error(refusal || ("message" in result ? result.message : result.reason));
  }
  await verifyInstaller(target, file);
  return target;
}

/** Throws and deletes the file unless it is exactly the signed one. */
export async function verifyInstaller(
  installer: string,
  { size, sha512 }: Release["file"],
): Promise<void> {
  const isSame = await stat(installer).then(
    async (status) => status.size === size && (await hashOfFile(installer, "sha512")) === sha512,
    () => false,
  );
  if (isSame) return;
  await removeQuietly(installer);
  throw new UpdateNotVerified("ERR_CHECKSUM_MISMATCH");
}

/**
 * The installer waits until this process has ended, installs without asking, and starts the new
 * release.
 */
export function startInstaller(installer: string): Promise<void> {
  const waitFor = `--wait-for=${process.pid}`;
  return startDetachedProgram(installer, ["--silent", waitFor, "--start-after"]);
}

/** With plain http, anybody on the way could read and change the data. */
function requireSafeAddress(address: string, { isPackaged }: UpdateSource): void {
  const url = new URL(address);
  if (isPrivateAddress(url) && (url.protocol === "https:" || !isPackaged)) return;
  throw new Error(`Updates aren't looked for at ${url.origin}.`);
}
