import { realpathSync } from "node:fs";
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
