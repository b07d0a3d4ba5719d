import { accessSync, constants, lstatSync, type Stats, statSync } from "node:fs";
import { pathSyntaxOf } from "../platform/paths.js";

/**
 * Finds the program that a name would start, by the file system's answers alone. A check runs in a
 * copy that an agent could write, so no program is ever taken from there by its bare name.
 */

type Environment = NodeJS.ProcessEnv;

export type CheckProgramLookup =
  | { kind: "found"; path: string }
  /** A relative entry of PATH (as written) leads into the isolated copy, and a program is there. */
  | { kind: "in-run-copy"; entry: string; path: string }
  | { kind: "not-found" }
  /** Something is there that can't be started this way. */
  | { kind: "not-runnable"; path: string; folder: boolean };

export interface CheckProgramOptions {
  /** The environment that the check will get. */
  env?: Environment;
  platform?: NodeJS.Platform;
  /** Windows: the check is started through cmd.exe, which tries more extensions. */
  shell?: boolean;
}

const CMD_EXTENSIONS = [".com", ".exe", ".bat", ".cmd"];
const START_EXTENSIONS = [".com", ".exe"];

export function findCheckProgram(
  name: string,
  workspace: string,
  { env = process.env, platform = process.platform, shell = false }: CheckProgramOptions = {},
): CheckProgramLookup {
  if (name === "") return { kind: "not-found" };
  const windows = platform === "win32";
  const syntax = pathSyntaxOf(platform);
  const extensions = shell ? cmdExtensions(env) : START_EXTENSIONS;
  const firstRunnable = (file: string) =>
    (windows ? windowsCandidates(name, file, extensions) : [file]).find((candidate) =>
      stopsSearch(candidate, platform),
    );

  if (hasFolder(name, platform)) {
    const full = isFullPath(name, platform);
    if (!full && isRelativeToDrive(name, platform)) return { kind: "not-found" };
    const file = full ? name : syntax.join(workspace, name);
    const path = firstRunnable(file);
    if (path !== undefined) return { kind: "found", path };
    const there = statusOf(file);
    return there
      ? { kind: "not-runnable", path: file, folder: there.isDirectory() }
      : { kind: "not-found" };
  }

  let notRunnable: string | undefined;
  for (const entry of pathEntries(pathVariable(env, platform), platform)) {
    const folder = windows ? unquoted(entry) : entry || ".";
    if (isFullPath(folder, platform)) {
      const file = syntax.join(folder, name);
      const path = firstRunnable(file);
      if (path !== undefined) return { kind: "found", path };
      if (!windows && notRunnable === undefined && statusOf(file)?.isFile()) notRunnable = file;
    } else if (folder !== "" && !isRelativeToDrive(folder, platform)) {
      const path = firstRunnable(syntax.join(workspace, folder, name));
      if (path !== undefined) return { kind: "in-run-copy", entry, path };
    }
  }
  return notRunnable === undefined
    ? { kind: "not-found" }
    : { kind: "not-runnable", path: notRunnable, folder: false };
}

/** The full path of the program that a name starts, or null. Relative entries of PATH don't count. */
export function findProgramOnPath(
  name: string,
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string | null {
  if (name === "") return null;
  if (hasFolder(name, platform)) {
    return isFullPath(name, platform) && stopsSearch(name, platform) ? name : null;
  }
  const windows = platform === "win32";
  const names = windows
    ? [...(/\.[^.]+$/.test(name) ? [name] : []), ...START_EXTENSIONS.map((end) => name + end)]
    : [name];
  for (const entry of pathVariable(env, platform).split(windows ? ";" : ":")) {
    const folder = windows ? unquoted(entry) : entry;
    if (!isFullPath(folder, platform)) continue;
    for (const candidate of names) {
      const file = pathSyntaxOf(platform).join(folder, candidate);
      if (stopsSearch(file, platform)) return file;
    }
  }
  return null;
}

/** The first entry of a PATH value that is no full path, as written; null when there is none. */
export function relativePathEntry(
  value: string | undefined,
  platform: NodeJS.Platform = process.platform,
): string | null {
  if (value === undefined) return null;
  const windows = platform === "win32";
  const relative = pathEntries(value, platform).find((entry) =>
    windows ? entry !== "" && !isFullPath(unquoted(entry), platform) : !isFullPath(entry, platform),
  );
  return relative ?? null;
}

/** The PATH value of an environment. Not set at all differs from set to nothing. */
export function checkPathValue(
  env: Environment,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  return platform === "win32" ? valueInAnyCase(env, "PATH") : env.PATH;
}

/** The extensions that cmd.exe tries, in order. */
export function cmdExtensions(env: Environment): string[] {
  const value = valueInAnyCase(env, "PATHEXT");
  if (!value) return CMD_EXTENSIONS;
  return value
    .split(";")
    .filter((piece) => piece !== "")
    .map((piece) => piece.toLowerCase());
}

/** The entries of a Windows PATH value, where quotes protect a semicolon. */
export function windowsPathEntries(value: string): string[] {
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

/** Whether the system, looking for a program, would stop at this file and start it. */
function stopsSearch(file: string, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== "win32") return statusOf(file)?.isFile() === true && mayRun(file);
  const link = linkStatusOf(file);
  if (!link || link.isDirectory()) return false;
  // The system's aliases for store applications are links whose target can't be read.
  return !link.isSymbolicLink() || statusOf(file)?.isDirectory() !== true;
}

export function isFullPath(value: string, platform: NodeJS.Platform): boolean {
  return platform === "win32"
    ? /^(?:[a-z]:[\\/]|[\\/]{2}[^\\/])/i.test(value)
    : value.startsWith("/");
}

/** Windows: `C:tool` and `\tool` would be read against the drive that this process is on. */
export function isRelativeToDrive(value: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" && /^(?:[a-z]:|[\\/])/i.test(value);
}

/** Windows: whether the last part of a name has a dot with something behind it. */
export function hasExtension(name: string): boolean {
  return /^[^.]*\../.test(name.split(/[\\/:]/).at(-1) ?? "");
}

export function hasFolder(name: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" ? /[\\/:]/.test(name) : name.includes("/");
}

/** Windows never starts a name without an extension as it stands. */
function windowsCandidates(name: string, file: string, extensions: readonly string[]): string[] {
  return [
    ...(hasExtension(name) ? [file] : []),
    ...extensions.map((extension) => file + extension),
  ];
}

function pathEntries(value: string, platform: NodeJS.Platform): string[] {
  return platform === "win32" ? windowsPathEntries(value) : value.split(":");
}

function pathVariable(env: Environment, platform: NodeJS.Platform): string {
  return checkPathValue(env, platform) ?? "";
}

function valueInAnyCase(env: Environment, name: string): string | undefined {
  const key = Object.keys(env).find((other) => other.toUpperCase() === name);
  return key === undefined ? undefined : env[key];
}

function unquoted(entry: string): string {
  return entry.length >= 2 && entry.startsWith('"') && entry.endsWith('"')
    ? entry.slice(1, -1)
    : entry;
}

function statusOf(file: string): Stats | undefined {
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
