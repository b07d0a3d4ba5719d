import { type BigIntStats, realpathSync, statSync } from "node:fs";
import path from "node:path";

type PathSyntax = path.PlatformPath;

export function pathSyntaxOf(platform: NodeJS.Platform): PathSyntax {
  return platform === "win32" ? path.win32 : path.posix;
}

/**
 * A path in a form that can be compared: absolute, without a separator at the end, and in lower
 * case on Windows. Links aren't resolved.
 */
export function normalizedPath(
  target: string,
  platform: NodeJS.Platform = process.platform,
): string {
  return comparableName(pathSyntaxOf(platform).resolve(target), platform);
}

/** A file name in a form that can be compared. Windows ignores letter case. */
export function comparableName(name: string, platform: NodeJS.Platform = process.platform): string {
  return platform === "win32" ? name.toLowerCase() : name;
}

/**
 * Whether two paths are one folder, however they lead there. Asks the disk, which also knows whether
 * its volume ignores letter case, and whether the same folder is mounted twice.
 */
export function sameFolder(one: string, other: string): boolean {
  const [a, b] = [realOrResolved(one), realOrResolved(other)];
  if (samePath(a, b)) return true;
  const identity = fileIdentity(a);
  return identity !== undefined && identity === fileIdentity(b);
}

/**
 * Whether two paths are surely one place, by their spelling alone. On a Mac letter case counts,
 * because some volumes distinguish it.
 */
export function samePath(
  one: string,
  other: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  return normalizedPath(one, platform) === normalizedPath(other, platform);
}

/**
 * Whether two paths are one place on the volumes that the system makes by default. Nothing that
 * starts a program or trusts a page may depend on it.
 */
export function isUsuallySamePath(
  one: string,
  other: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const { resolve } = pathSyntaxOf(platform);
  return usualSpelling(resolve(one), platform) === usualSpelling(resolve(other), platform);
}

/**
 * A full path as the system's default volumes compare it. Those of macOS ignore letter case, and
 * whether accented letters are stored as one character or two.
 */
export function usualSpelling(target: string, platform: NodeJS.Platform): string {
  return platform === "darwin"
    ? target.normalize("NFC").toLowerCase()
    : comparableName(target, platform);
}

/** Undefined where the file system has no file ids. Then only the paths are compared. */
export function fileIdentity(target: string): string | undefined {
  const entry = statusAt(target);
  return entry && entry.ino !== 0n ? `${entry.dev}:${entry.ino}` : undefined;
}

/** What lies at a path, after following links. Undefined if that can't be read. */
export function statusAt(target: string): BigIntStats | undefined {
  try {
    return statSync(target, { bigint: true });
  } catch {
    return undefined;
  }
}

interface InsideOptions {
  /** The system whose path syntax applies. Only Windows ignores letter case. */
  platform?: NodeJS.Platform;
  /** Whether the folder itself counts. Default: yes. */
  self?: boolean;
  /** Whether a first name that merely begins with two dots (`..notes`) counts. Default: yes. */
  dottedNames?: boolean;
}

/** Whether a path lies in a folder. Compares the paths only, so resolve links first. */
export function isPathInside(
  candidate: string,
  folder: string,
  { platform = process.platform, self = true, dottedNames = true }: InsideOptions = {},
): boolean {
  const syntax = pathSyntaxOf(platform);
  const relative = syntax.relative(
    comparableName(folder, platform),
    comparableName(candidate, platform),
  );
  if (relative === "") return self;
  if (relative === ".." || relative.startsWith(`..${syntax.sep}`)) return false;
  if (!dottedNames && relative.startsWith("..")) return false;
  // On two different drives, the relative path is an absolute one.
  return !syntax.isAbsolute(relative);
}

/**
 * The computer on the network that a Windows path names, in lower case. Undefined for a path on a
 * drive. All forms count in which Windows reads one: `\\nas\code`, `//nas/code`,
 * `\\?\UNC\nas\code`.
 */
export function computerInPath(target: string): string | undefined {
  const [, name] =
    /^\s*(?:[\\/]{2}(?:[?.][\\/]+)?|[\\/]\?\?[\\/]+)(?:UNC[\\/]+)?([^\\/]+)/i.exec(target) ?? [];
  return name === undefined || /^[a-z]:$/i.test(name) ? undefined : name.toLowerCase();
}

/**
 * Resolves the links in the part of a path that exists, and appends the rest as written. Letter
 * case is kept, because even on Windows a folder may distinguish it.
 */
export function realPathOfExistingPart(
  target: string,
  realpath: (path: string) => string = realpathSync.native,
  syntax: PathSyntax = path,
): string {
  const missing: string[] = [];
  let existing = target;
  for (;;) {
    try {
      return syntax.join(realpath(existing), ...missing);
    } catch {
      const parent = syntax.dirname(existing);
      if (parent === existing) return target;
      missing.unshift(syntax.basename(existing));
      existing = parent;
    }
  }
}

/** The real path, or the absolute path as written when it can't be resolved. */
export function realOrResolved(target: string): string {
  const absolute = path.resolve(target);
  try {
    return realpathSync.native(absolute);
  } catch {
    return absolute;
  }
}
