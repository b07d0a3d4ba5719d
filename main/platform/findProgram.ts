import { accessSync, constants, lstatSync, type Stats, statSync } from "node:fs";
import { pathSyntaxOf } from "./paths.js";

/**
 * Finds the program that a name refers to, by looking at the file system only. The system's own
 * search would also use relative entries of PATH. These lead into the folder in which the program
 * will run, where agents can place files.
 */

interface ProgramSearch {
  /** The environment whose PATH is searched. Default: that of this process. */
  environment?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  /** On Windows, the file extensions to try, in order. Default: `NATIVE_ENDINGS`. */
  endings?: readonly string[];
}

export class ProgramNotFoundError extends Error {
  readonly code = "ENOENT";

  constructor(program: string) {
    super(`${program} was not found on PATH`);
  }
}

/** On Windows, extensions of programs that can be started without the command shell. */
export const NATIVE_ENDINGS: readonly string[] = [".com", ".exe"];

/**
 * The full path of the program, or null. Relative entries of PATH are skipped, and a relative path
 * isn't accepted in place of a name.
 */
export function findProgram(
  name: string,
  {
    environment = process.env,
    platform = process.platform,
    endings = NATIVE_ENDINGS,
  }: ProgramSearch = {},
): string | null {
  if (name === "") return null;
  if (hasFolder(name, platform)) {
    return isFullPath(name, platform) && stopsSearch(name, platform) ? name : null;
  }
  const names =
    platform === "win32"
      ? [...(/\.[^.]+$/.test(name) ? [name] : []), ...endings.map((ending) => name + ending)]
      : [name];
  return (
    searchedFolders(environment, platform)
      .flatMap((folder) => names.map((each) => pathSyntaxOf(platform).join(folder, each)))
      .find((file) => stopsSearch(file, platform)) ?? null
  );
}

function searchedFolders(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  return pathEntries(pathValue(environment, platform) ?? "", platform)
    .map((entry) => (platform === "win32" ? unquoted(entry) : entry))
    .filter((folder) => isFullPath(folder, platform));
}

/** The PATH value of an environment. Undefined (not set) differs from an empty value. */
export function pathValue(
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  return platform === "win32" ? valueInAnyCase(environment, "PATH") : environment.PATH;
}

/**
 * The entries of a PATH value as written. On Windows, an entry in quotes may contain a semicolon.
 */
export function pathEntries(value: string, platform: NodeJS.Platform): string[] {
  if (platform !== "win32") return value.split(":");
  const entries: string[] = [];
  let start = 0;
  while (start <= value.length) {
    const closingQuote = value[start] === '"' ? value.indexOf('"', start + 1) : start;
    const semicolon = closingQuote === -1 ? -1 : value.indexOf(";", closingQuote);
    const end = semicolon === -1 ? value.length : semicolon;
    entries.push(value.slice(start, end));
    start = end + 1;
  }
  return entries;
}

/** Removes the quotes around an entry of a Windows PATH. */
export function unquoted(entry: string): string {
  return entry.length >= 2 && entry.startsWith('"') && entry.endsWith('"')
    ? entry.slice(1, -1)
    : entry;
}

/** Windows ignores letter case in the names of variables. */
export function valueInAnyCase(environment: NodeJS.ProcessEnv, name: string): string | undefined {
  const key = Object.keys(environment).find((other) => other.toUpperCase() === name);
  return key === undefined ? undefined : environment[key];
}

/** Whether the system would end its search at this file and start it. */
export function stopsSearch(file: string, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== "win32") return statusOf(file)?.isFile() === true && mayRun(file);
  const link = linkStatusOf(file);
  if (!link || link.isDirectory()) return false;
  // Windows has links for apps from its store, whose target can't be read.
  return !link.isSymbolicLink() || statusOf(file)?.isDirectory() !== true;
}

export function isFullPath(value: string, platform: NodeJS.Platform): boolean {
  return platform === "win32"
    ? /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/])/i.test(value)
    : value.startsWith("/");
}

/** Whether the program is given as a path, and not as a name to search for. */
export function hasFolder(name: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" ? /[\\/:]/.test(name) : name.includes("/");
}

export function statusOf(file: string): Stats | undefined {
  try {
    return statSync(file);
  } catch {
    return undefined;
  }
}

function linkStatusOf(file: string): Stats | undefined {
  try {
    return lstatSync(file);
  } catch {
    return undefined;
  }
}

function mayRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
