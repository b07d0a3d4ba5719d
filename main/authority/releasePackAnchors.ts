/**
 * Which keys are trusted to seal a pack, which paths a pack may contain, and how its list of
 * checksums is read. A companion program checks the same packs. To agree with it, characters are
 * compared by code point, without relying on a library's notion of white space, letter case or line
 * ends.
 */
import { BUILTIN_RELEASE_PACK_TRUST_ANCHORS } from "../../common/product.js";
import { sha256 } from "../platform/sha256.js";

// Trust anchors

/** Further fingerprints that the operator trusts. */
const RELEASE_PACK_TRUST_ANCHOR_ENV = "CORVANE_RELEASE_PACK_KEY_FINGERPRINTS";

export interface TrustAnchors {
  /** Fingerprints, sorted. */
  anchors: string[];
  /** Configured values that aren't fingerprints. */
  ignored: string[];
  /** Whether anything was configured, valid or not. */
  configured: boolean;
  /** When set, no key is trusted. */
  error: string | null;
}

export function resolveReleasePackTrustAnchors(
  environment: NodeJS.ProcessEnv = process.env,
  builtin: readonly string[] = BUILTIN_RELEASE_PACK_TRUST_ANCHORS,
): TrustAnchors {
  const sources = [
    { label: "BUILTIN_RELEASE_PACK_TRUST_ANCHORS", text: builtin.join(",") },
    { label: RELEASE_PACK_TRUST_ANCHOR_ENV, text: environment[RELEASE_PACK_TRUST_ANCHOR_ENV] },
  ];
  const tokens: string[] = [];
  for (const { label, text = "" } of sources) {
    const refused = [...text].findIndex((character) => !/[\t\n\r\x20-\x7e]/.test(character));
    if (refused !== -1) {
      const shown = shownCodePoint([...text][refused] ?? "");
      return {
        anchors: [],
        ignored: [],
        configured: true,
        error: `${label} contains ${shown} at position ${refused}, which is not an accepted trust-anchor character. Accepted: printable ASCII fingerprints separated by space, tab, CR, LF, comma or semicolon. A character outside that set is refused rather than guessed at, because the two verifiers disagree about what the exotic ones mean — a hidden one can resolve an attacker's key in one runtime and nothing in the other. Nothing is trusted until this value is corrected.`,
      };
    }
    tokens.push(...text.split(/[\t\n\r ,;]+/).filter((token) => token !== ""));
  }
  const isAnchor = (token: string) => isSha256Digest(bareFingerprint(token));
  return {
    anchors: [...new Set(tokens.filter(isAnchor).map(bareFingerprint))].sort(),
    ignored: tokens.filter((token) => !isAnchor(token)),
    configured: tokens.length > 0,
    error: null,
  };
}

export function bareFingerprint(token: string): string {
  return token.replace(/[A-Z]/g, (letter) => letter.toLowerCase()).replace(/^sha256:/, "");
}

function isSha256Digest(text: string): boolean {
  return /^[0-9a-f]{64}$/.test(text);
}

function shownCodePoint(character: string): string {
  const digits = (character.codePointAt(0) ?? 0).toString(16).toUpperCase();
  return `U+${digits.padStart(4, "0")}`;
}

// Keys

/**
 * The fingerprint of the key's DER bytes. Undefined unless the file is exactly one PEM block with a
 * public key.
 */
export function releasePackKeyFingerprint(pem: Uint8Array): string | undefined {
  const lines = asciiLines(pem) ?? [];
  const body = lines.slice(1, -1);
  if (lines.length < 3 || lines[0] !== "-----BEGIN PUBLIC KEY-----") return undefined;
  if (lines.at(-1) !== "-----END PUBLIC KEY-----") return undefined;
  if (!body.every((line) => /^[A-Za-z0-9+/=]+$/.test(line))) return undefined;
  const base64 = body.join("");
  const der = Buffer.from(base64, "base64");
  return der.length > 0 && der.toString("base64") === base64 ? sha256(der) : undefined;
}

/** Undefined when the text isn't ASCII. A single carriage return isn't a line end. */
function asciiLines(bytes: Uint8Array): string[] | undefined {
  if (bytes.some((byte) => byte > 0x7f)) return undefined;
  const lines = Buffer.from(bytes).toString("latin1").split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines.map((line) => (line.endsWith("\r") ? line.slice(0, -1) : line));
}

// Paths

const DEVICE_STEM = /^(CON|PRN|AUX|NUL|COM[1-9]|LPT[1-9])$/i;

/** Why a path isn't allowed in a pack: some system would store it differently or not at all. */
export function releasePackPathProblem(path: string): string | undefined {
  if (path === "") return "empty path";
  if (path.length > 4096) return "path is longer than 4096 characters";
  const refused = /[^\x21-\x7e]|["*:<>?\\|]/.exec(path)?.[0];
  if (refused !== undefined) {
    return /[\x21-\x7e]/.test(refused)
      ? `path contains the reserved character ${JSON.stringify(refused)}`
      : `path contains ${shownCodePoint(refused)}, outside printable ASCII`;
  }
  for (const component of path.split("/")) {
    if (component === "") return "path has an empty component";
    if (component.length > 255) return "path component is longer than 255 characters";
    if (component === "." || component === "..") return "path has a relative component";
    if (component.endsWith(".")) return "path component ends with a period";
    if (DEVICE_STEM.test(component.split(".", 1)[0] ?? "")) {
      return `path component "${component}" is a reserved device name`;
    }
  }
  return undefined;
}

// The checksum list

interface ManifestEntry {
  name: string;
  sha256: string;
}

/** Parses exactly the bytes that were sealed. If there is any problem, no entries are returned. */
export function parseReleasePackManifest(
  bytes: Uint8Array,
): { entries: ManifestEntry[] } | { problems: string[] } {
  const lines = asciiLines(bytes);
  if (!lines) return { problems: ["SHA256SUMS contains non-ASCII bytes"] };
  const entries = new Map<string, ManifestEntry>();
  const problems: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (line === "") continue;
    const [digest, name] = [line.slice(0, 64), line.slice(66)];
    const problem = manifestLineProblem(line, digest, name);
    if (problem) problems.push(`malformed SHA256SUMS line ${index + 1}: ${problem}`);
    else if (entries.has(name)) problems.push(`duplicate SHA256SUMS entry: ${name}`);
    else entries.set(name, { name, sha256: digest });
  }
  return problems.length > 0 ? { problems } : { entries: [...entries.values()] };
}

function manifestLineProblem(line: string, digest: string, name: string): string | undefined {
  if (line.length < 67 || line.slice(64, 66) !== "  ") return 'expected "<64 hex>  <name>"';
  if (!isSha256Digest(digest)) return "digest is not 64 lowercase hex digits";
  return releasePackPathProblem(name);
}
