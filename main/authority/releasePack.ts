/**
 * Checks whether a pack contains exactly what the hosted service sealed. The pack is read but not
 * unpacked.
 */
import { createHash, type Hash } from "node:crypto";
import type { ReleasePackVerification } from "../../common/authority/evidencePack.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isSignedBy, readEd25519Key } from "../platform/ed25519.js";
import { readTar, type TarMember } from "../platform/tarReader.js";
import {
  parseReleasePackManifest,
  releasePackKeyFingerprint,
  releasePackPathProblem,
  resolveReleasePackTrustAnchors,
  type TrustAnchors,
} from "./releasePackAnchors.js";

/**
 * The steps run from the outside in: pinned keys, shape of the archive, its single root, the list,
 * and last the seal. The first step that fails decides the verdict, and later ones rely on what
 * earlier ones established. Leaving out `environment` or `builtin` selects the process environment
 * and the product's own keys.
 */
export async function verifyReleasePackSignature(
  packPath: string,
  environment?: NodeJS.ProcessEnv,
  builtin?: readonly string[],
): Promise<ReleasePackVerification> {
  const trusted = resolveReleasePackTrustAnchors(environment, builtin);
  // Must come before anything looks at `anchors`: with an error that list is empty, which
  // `judgeSeal` would take for "no key pinned".
  if (trusted.error) {
    return {
      status: "anchor-config-invalid",
      message: `The release-pack trust-anchor configuration is unusable, so nothing can be attributed: ${trusted.error}`,
    };
  }
  let content: PackContent;
  try {
    // An archive that can't be read, or that goes beyond a limit of the reader, becomes a verdict
    // and not an exception for the caller.
    content = await readPack(packPath);
  } catch (error) {
    return broken(`Release-pack signature could not be inspected: ${errorMessageOf(error)}`);
  }
  // `digests` has one hash for each path, that of the first file. If an intact `report.txt` is
  // followed by a changed one, the list would match, so a duplicate has to end the check here.
  if (content.shapeProblem !== undefined) return broken(content.shapeProblem);
  const { roots } = content;
  // Names in the list are relative to the root, so `checkManifest` needs exactly one. Packing
  // `root` and `other` gives "found 2."
  if (roots.size !== 1) {
    return broken(`Release pack must contain exactly one archive root; found ${roots.size}.`);
  }
  // If the sealed list doesn't match the archive, the seal proves nothing about it.
  const manifest = checkManifest(content);
  // The `status` field tells a finished verdict from the bytes that the seal has to cover.
  return "status" in manifest ? manifest : judgeSeal(content, manifest.bytes, trusted);
}

function broken(message: string): ReleasePackVerification {
  return { status: "broken", message };
}

/**
 * Compares the listed names with the hashes from `readPack`. Returns a verdict on failure,
 * otherwise the list's raw bytes. A file that the list doesn't name causes no mismatch.
 */
function checkManifest(content: PackContent): ReleasePackVerification | { bytes: Buffer } {
  const mismatch = (message: string) => ({ status: "manifest-mismatch", message }) as const;
  const [list, another] = content.seals.SHA256SUMS;
  // `bytes` is missing if the member is a folder, a link or too large. A link with the same path
  // as the list arrives here as `another`, because `readPack` doesn't count it as a shape problem.
  if (!list?.bytes || another) {
    return mismatch(
      "SHA256SUMS is missing or unreadable at the archive root, so no file in this pack has been checked against a manifest.",
    );
  }
  const manifest = parseReleasePackManifest(list.bytes);
  if ("problems" in manifest) {
    return mismatch(`SHA256SUMS could not be read as a manifest: ${firstFew(manifest.problems)}`);
  }
  const [root] = content.roots;
  // A listed name that belongs to a folder or link has no digest and so counts as missing. Plain
  // comparison is enough, since the parser accepts lowercase digits only and `digest("hex")`
  // writes them.
  const problems = manifest.entries.flatMap(({ name, sha256 }) => {
    const digest = content.digests.get(`${root}/${name}`);
    if (digest === undefined) return [`missing file: ${name}`];
    return digest === sha256 ? [] : [`hash mismatch: ${name}`];
  });
  // The signature was made over these bytes, so they are passed on unparsed. Writing the entries
  // out again could change line ends or blank lines.
  if (problems.length === 0) return { bytes: list.bytes };
  return mismatch(
    `SHA256SUMS does not describe this archive, so whatever any seal covers is not this pack's contents: ${firstFew(problems)}`,
  );
}

const SHOWN_PROBLEMS = 5;

/**
 * Seven problems give the first five, joined by semicolons, and " (and 2 more)".
 */
function firstFew(problems: readonly string[]): string {
  const more = problems.length - SHOWN_PROBLEMS;
  return problems.slice(0, SHOWN_PROBLEMS).join("; ") + (more > 0 ? ` (and ${more} more)` : "");
}

/**
 * Expects a list that already matches the archive. The checks go from the seal's presence to the
 * key's identity, then its kind, and end with the signature, so `verified` is reached only after
 * all of them.
 */
function judgeSeal(
  { seals }: PackContent,
  manifest: Buffer,
  { anchors, configured, ignored }: TrustAnchors,
): ReleasePackVerification {
  const [signature, anotherSignature] = seals["SHA256SUMS.sig"];
  // A folder or link with this name has an entry in `seals`, so it isn't taken for an unsigned
  // pack but reported as unreadable below.
  if (!signature) {
    return configured
      ? {
          status: "unsigned-anchor-configured",
          message:
            "This pack carries no SHA256SUMS.sig, but a release-pack signing key IS pinned (CORVANE_RELEASE_PACK_KEY_FINGERPRINTS). Pinning a signer declares that packs are expected to be sealed by it, and deleting one file is the cheapest forgery there is — so an absent seal is a failure here, not a legitimate unsigned pack. Unpin the signer if unsigned packs are genuinely expected from this source.",
        }
      : { status: "unsigned", message: "No SHA256SUMS.sig is present; this pack is unsigned." };
  }
  if (anotherSignature) {
    return broken("Signature is present but the archive contains duplicate SHA256SUMS.sig files.");
  }
  // The first entry has either `bytes` or `problem`, so the message has a reason to show.
  if (!signature.bytes) {
    return broken(`Signature is present but could not be read: ${signature.problem}.`);
  }
  const [pem, anotherPem] = seals["tessaly_public_key.pem"];
  if (!pem?.bytes || anotherPem) {
    return broken(
      "Signature is present but tessaly_public_key.pem is missing or unreadable; the seal is unverified.",
    );
  }
  // An untrusted key is reported first, because then even a valid signature means nothing.
  const fingerprint = releasePackKeyFingerprint(pem.bytes);
  if (!fingerprint) {
    return broken(
      "Signature is present but tessaly_public_key.pem is not a decodable PEM public key; its fingerprint could not be computed.",
    );
  }
  // Without anchors this check is skipped and the signature is still examined, which allows the
  // weaker verdict further down. Both sides are bare lowercase digests.
  if (anchors.length > 0 && !anchors.includes(fingerprint)) {
    return {
      status: "untrusted-key",
      message: `The pack is signed by an UNTRUSTED key (sha256:${fingerprint}), which matches none of the ${anchors.length} pinned release-pack signing key(s). A pack can carry any key it likes; that is why the key is pinned outside the pack. Treat this pack as unattributed.`,
    };
  }
  // The fingerprint exists only for ASCII files, so this decoding loses nothing.
  const key = readEd25519Key(pem.bytes.toString("latin1"));
  if (!key) {
    return broken("Signature is present but tessaly_public_key.pem is not an Ed25519 public key.");
  }
  if (!isSignedBy(key, manifest, signature.bytes)) {
    return { status: "invalid", message: "Ed25519 signature over SHA256SUMS is invalid." };
  }
  // The signature is valid at this point, but the key came with the pack. Pinning just
  // `sha256:abc` leads here too, with a note that 1 value was ignored.
  if (anchors.length === 0) {
    const unused =
      ignored.length > 0
        ? ` (${ignored.length} configured value(s) were ignored: not a 64-character hex SHA-256 digest. You did configure this variable — none of it parsed, so nothing is pinned.)`
        : "";
    return {
      status: "unverified-no-anchor",
      message: `The seal is self-consistent but UNATTRIBUTED: no release-pack trust anchor is configured, so the signing key (sha256:${fingerprint}) could not be checked against an expected identity. The key came out of the pack itself, so this proves only that whoever wrote the pack also signed it. Set CORVANE_RELEASE_PACK_KEY_FINGERPRINTS to the fingerprint(s) you trust to turn this into a real check.${unused}`,
    };
  }
  return {
    status: "verified",
    message: `Ed25519 signature over SHA256SUMS verified against the pinned release-pack signing key sha256:${fingerprint}.`,
  };
}

// The archive

const SEAL_FILES = ["SHA256SUMS", "SHA256SUMS.sig", "tessaly_public_key.pem"] as const;
/**
 * Derived from the list, so a new name there doesn't compile until `readPack` has a place for it.
 */
type SealFile = (typeof SEAL_FILES)[number];

/** The content of a seal file, or the problem with it. */
interface FoundSeal {
  bytes?: Buffer;
  problem?: string;
}

/**
 * Filled during a single pass over the archive. `digests` may be relied on only while
 * `shapeProblem` is undefined.
 */
interface PackContent {
  /** The first problem because of which two programs might unpack the archive differently. */
  shapeProblem: string | undefined;
  /** The first part of each path. */
  roots: Set<string>;
  /** The hash of each file, by its path. */
  digests: Map<string, string>;
  /** Members with these names directly below the top folder. */
  seals: Record<SealFile, FoundSeal[]>;
}

/**
 * Seal files are kept in memory whole, unlike other files, which are just hashed. The limit is
 * 16,777,216 bytes.
 */
const SEAL_FILE_MAX_BYTES = 16 * 1024 * 1024;
const UNPACKED_MAX_BYTES = 4 * 1024 ** 3;

/**
 * For each member the callback records its place and returns a function that takes its bytes, or
 * undefined if they aren't needed. Checks that depend on several members wait until the reading is
 * done.
 */
async function readPack(packPath: string): Promise<PackContent> {
  const roots = new Set<string>();
  const hashes = new Map<string, Hash>();
  const seals: PackContent["seals"] = {
    SHA256SUMS: [],
    "SHA256SUMS.sig": [],
    "tessaly_public_key.pem": [],
  };
  /** By name in lower case, because some disks don't distinguish letter case. */
  const places = new Map<string, { path: string; kind: TarMember["kind"] }>();
  let shapeProblem: string | undefined;

  await readTar(packPath, UNPACKED_MAX_BYTES, (member) => {
    const path = packPathOf(member);
    if (path === undefined) {
      // `??=` keeps the first problem. The member gets no place or root, which does no harm
      // because the verdict is already settled.
      shapeProblem ??= invalidPath(member.path);
      return undefined;
    }
    const { kind, size } = member;
    // `root/sub/a.txt` gives `root`, `sub` and one deeper part, so it can't be a seal file.
    // `root/SHA256SUMS` has nothing deeper and is one.
    const [root = "", name, ...deeper] = path.split("/");
    roots.add(root);
    const sealFile = deeper.length === 0 ? SEAL_FILES.find((known) => known === name) : undefined;
    const seal: FoundSeal = {};
    // Added before any check, so links, folders and repeated members count as well. The object is
    // completed later through the same reference.
    if (sealFile) seals[sealFile].push(seal);

    const isSecondFile = kind === "file" && hashes.has(path);
    const earlier = places.get(path.toLowerCase());
    // Archives may list a folder again, which changes no content.
    const areFolders = kind === "folder" && earlier?.kind === "folder";
    // A folder or link in place of a seal file is reported as a problem of the seal.
    const areSeals = sealFile !== undefined && earlier?.path === path && !isSecondFile;
    if (earlier && !areFolders && !areSeals) {
      shapeProblem ??= `Archive contains duplicate entries for ${path}`;
    }
    // The first member keeps the place, so later ones are compared with it.
    if (!earlier) places.set(path.toLowerCase(), { path, kind });
    if (kind !== "file") seal.problem = `${name} is not a regular file`;
    // A repeated file is not hashed, which keeps its bytes out of the first one's digest.
    if (kind !== "file" || isSecondFile) return undefined;

    const hash = createHash("sha256");
    hashes.set(path, hash);
    if (!sealFile) return (bytes) => hash.update(bytes);
    // Has to precede the allocation below, which takes its size from the archive. The file is
    // still hashed to its end.
    if (size > SEAL_FILE_MAX_BYTES) {
      seal.problem = `${name} exceeds the verification size limit`;
      return (bytes) => hash.update(bytes);
    }
    const content = Buffer.alloc(size);
    seal.bytes = content;
    let filled = 0;
    // Bytes arrive in pieces. For 600 bytes in pieces of 512 and 88, `filled` goes from 0 to 512
    // to 600. `copy` stops at the end of the buffer.
    return (bytes) => {
      hash.update(bytes);
      filled += bytes.copy(content, filled);
    };
  });

  // Finds members below a file or link, such as `root/sub/agents.txt` where `root/sub` is a link.
  // It runs after the reading because the link may come later than the member. A parent that the
  // archive doesn't list is accepted.
  const isBelowNoFolder = ({ path }: { path: string }) =>
    parentFolders(path.toLowerCase()).some((above) => {
      const place = places.get(above);
      return place !== undefined && place.kind !== "folder";
    });
  const misplaced = [...places.values()].find(isBelowNoFolder);
  if (misplaced) shapeProblem ??= invalidPath(misplaced.path);
  // A hash can be finished only once, so this waits for the last byte.
  const digests = new Map([...hashes].map(([path, hash]) => [path, hash.digest("hex")]));
  return { shapeProblem, roots, digests, seals };
}

function invalidPath(path: string): string {
  return `Archive contains an invalid entry path: ${path}`;
}

/** Undefined when a program might unpack the member to another place or with other content. */
function packPathOf({ path, givenPaths, isRewritten }: TarMember): string | undefined {
  // Every path given for the member must agree with the final one, since another program might
  // follow a different one.
  if (isRewritten || givenPaths.some((given) => given !== path)) return undefined;
  // `./root/sub/` becomes `root/sub`. A leading slash stays, and is then refused as an empty
  // component.
  const plain = path.replace(/^\.\/+/, "").replace(/\/+$/, "");
  return releasePackPathProblem(plain) ? undefined : plain;
}

/**
 * `root/sub/a.txt` gives `root` and `root/sub`. A path of one component gives an empty list.
 */
function parentFolders(path: string): string[] {
  const components = path.split("/").slice(0, -1);
  return components.map((_, index) => components.slice(0, index + 1).join("/"));
}
