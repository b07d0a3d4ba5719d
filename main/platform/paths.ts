import { realpathSync } from "node:fs";
import path from "node:path";

type PathSyntax = path.PlatformPath;

export function pathSyntaxOf(platform: NodeJS.Platform): PathSyntax {
  return platform === "win32" ? path.win32 : path.posix;
}

/**
 * The text by which two spellings of one path are compared: absolute, without a separator at its
 * end, and in lower case on Windows. No link is resolved.
 */
export function normalizedPath(
  target: string,
  platform: NodeJS.Platform = process.platform,
): string {
  return comparableName(pathSyntaxOf(platform).resolve(target), platform);
}

/** The text by which names of files are compared: on Windows letter case doesn't count. */
export function comparableName(name: string, platform: NodeJS.Platform = process.platform): string {
  return platform === "win32" ? name.toLowerCase() : name;
}

interface InsideOptions {
  /** Whose syntax and letter-case rule apply; Windows alone ignores letter case. */
  platform?: NodeJS.Platform;
  /** Does the folder itself count? Default: yes. */
  self?: boolean;
  /** Does a first name that merely begins with two dots (`..notes`) count? Default: yes. */
  dottedNames?: boolean;
}

/** Whether a path lies in a folder, by their texts alone. Resolve links before asking. */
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
  // Two drives of Windows: the relative path is an absolute one.
  return !syntax.isAbsolute(relative);
}

/**
 * The real path of the leading part that exists, with the names that don't exist yet appended as
 * written. When not even the root resolves: the path itself. Letter case is never folded, since a
 * folder may tell it apart even on Windows.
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

/** The real path of the whole path; the absolute path as written when it can't be resolved. */
export function realOrResolved(target: string): string {
  const absolute = path.resolve(target);
  try {
    return realpathSync.native(absolute);
  } catch {
    return absolute;
  }
}
