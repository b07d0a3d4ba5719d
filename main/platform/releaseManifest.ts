import type { KeyObject } from "node:crypto";
import { isJsonObject, type JsonValue, parseJson } from "../../common/lib/json.js";
import { isSignedBy } from "./ed25519.js";

/**
 * The feed is a folder with `releases.json`:
 *
 *     {"manifest": "<text>", "signature": "<base64>"}
 *
 * The signature is Ed25519 over the manifest's text as it stands, which is parsed only afterwards:
 *
 *     {"releases": [{"version": "1.2.0",
 *       "files": {"linux-x64": {"path": "…", "size": 1, "sha512": "<hexadecimal>"}}}]}
 */
export interface Release {
  version: string;
  file: ReleaseFile;
}

interface ReleaseFile {
  url: string;
  size: number;
  sha512: string;
}

interface ReleaseChoice {
  /** Ends with a slash. */
  feedUrl: string;
  key: KeyObject;
  currentVersion: string;
  /** The platform and processor as Node.js names them, for example `win32-x64`. */
  system: string;
}

/**
 * The newest release that is newer than the running one and has a file for this system. Null when
 * there is none. Undefined when the feed wasn't signed by the maker.
 */
export function chooseRelease(feed: string, choice: ReleaseChoice): Release | null | undefined {
  const { currentVersion } = choice;
  const envelope = parseJson(feed);
  if (!isJsonObject(envelope)) return undefined;
  const { manifest, signature } = envelope;
  if (typeof manifest !== "string" || typeof signature !== "string") return undefined;
  if (!isSignedBy(choice.key, manifest, Buffer.from(signature, "base64"))) return undefined;

  const content = parseJson(manifest);
  if (!isJsonObject(content) || !Array.isArray(content.releases)) return undefined;
  let best: Release | null = null;
  for (const entry of content.releases) {
    const release = readRelease(entry, choice);
    if (release === undefined) return undefined;
    if (!release || !isOffered(release.version, currentVersion)) continue;
    if (compareVersions(release.version, best?.version ?? currentVersion) > 0) best = release;
  }
  return best;
}

/** Test versions are offered only to those who already run one. */
function isOffered(version: string, currentVersion: string): boolean {
  return !version.includes("-") || currentVersion.includes("-");
}

/** Null when the release has no file for this system. Undefined when the entry isn't valid. */
function readRelease(
  entry: JsonValue,
  { feedUrl, system }: ReleaseChoice,
): Release | null | undefined {
  if (!isJsonObject(entry) || !isJsonObject(entry.files)) return undefined;
  const { version, files } = entry;
  if (typeof version !== "string" || !VERSION.test(version)) return undefined;
  if (!Object.hasOwn(files, system)) return null;
  const file = files[system];
  if (!isJsonObject(file)) return undefined;
  const { path, size, sha512 } = file;
  if (typeof path !== "string" || !URL.canParse(path, feedUrl)) return undefined;
  const url = new URL(path, feedUrl);
  if (url.origin !== new URL(feedUrl).origin) return undefined;
  if (typeof size !== "number" || !Number.isSafeInteger(size) || size <= 0) return undefined;
  if (typeof sha512 !== "string" || !/^[0-9a-f]{128}$/i.test(sha512)) return undefined;
  return { version, file: { url: url.href, size, sha512: sha512.toLowerCase() } };
}

const VERSION = /^(\d{1,9}\.\d{1,9}\.\d{1,9})(?:-([0-9A-Za-z.-]+))?$/;

/** Negative when the first version is older, by the rules of semantic versioning. */
function compareVersions(one: string, other: string): number {
  const [, core = "", stage] = VERSION.exec(one) ?? [];
  const [, otherCore = "", otherStage] = VERSION.exec(other) ?? [];
  const byCore = compareParts(core, otherCore);
  if (byCore !== 0 || stage === otherStage) return byCore;
  // A test version comes before its release.
  if (stage === undefined) return 1;
  return otherStage === undefined ? -1 : compareParts(stage, otherStage);
}

function compareParts(one: string, other: string): number {
  const others = other.split(".");
  for (const [index, part] of one.split(".").entries()) {
    const otherPart = others[index];
    if (otherPart === undefined) return 1;
    if (part !== otherPart) return comparePart(part, otherPart);
  }
  return one.split(".").length - others.length;
}

/** Numbers are compared by value and come before words. */
function comparePart(one: string, other: string): number {
  const [isNumber, isOtherNumber] = [/^\d+$/.test(one), /^\d+$/.test(other)];
  if (isNumber && isOtherNumber) return Number(one) - Number(other);
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
  return one < other ? -1 : 1;
}
