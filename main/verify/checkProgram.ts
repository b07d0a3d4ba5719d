import {
  hasFolder,
  isFullPath,
  NATIVE_ENDINGS,
  pathEntries,
  pathValue,
  statusOf,
  stopsSearch,
  unquoted,
  valueInAnyCase,
} from "../platform/findProgram.js";
import { pathSyntaxOf } from "../platform/paths.js";

/**
 * Finds the program of a check and, where there is none, why. A check runs in a copy that an agent
 * could write, so no program is ever taken from there by its bare name.
 */

type Environment = NodeJS.ProcessEnv;

export type CheckProgramLookup =
  | { kind: "found"; path: string }
  /** A relative entry of PATH (as written) leads into the isolated copy, and a program is there. */
  | { kind: "in-run-copy"; entry: string; path: string }
  | { kind: "not-found" }
  /** Something is there that can't be started this way. */
  | { kind: "not-runnable"; path: string; folder: boolean };

interface CheckProgramOptions {
  /** The environment that the check will get. */
  env?: Environment;
  platform?: NodeJS.Platform;
  /** Windows: the check is started through cmd.exe, which tries more extensions. */
  shell?: boolean;
}

const CMD_EXTENSIONS = [".com", ".exe", ".bat", ".cmd"];

export function findCheckProgram(
  name: string,
  workspace: string,
  { env = process.env, platform = process.platform, shell = false }: CheckProgramOptions = {},
): CheckProgramLookup {
  if (name === "") return { kind: "not-found" };
  const windows = platform === "win32";
  const syntax = pathSyntaxOf(platform);
  const extensions = shell ? cmdExtensions(env) : NATIVE_ENDINGS;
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
  for (const entry of pathEntries(pathValue(env, platform) ?? "", platform)) {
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

/** The extensions that cmd.exe tries, in order. */
export function cmdExtensions(env: Environment): string[] {
  const value = valueInAnyCase(env, "PATHEXT");
  if (!value) return CMD_EXTENSIONS;
  return value
    .split(";")
    .filter((piece) => piece !== "")
    .map((piece) => piece.toLowerCase());
}

/** Windows: `C:tool` and `\tool` would be read against the drive that this process is on. */
export function isRelativeToDrive(value: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" && /^(?:[a-z]:|[\\/])/i.test(value);
}

/** Windows: whether the last part of a name has a dot with something behind it. */
export function hasExtension(name: string): boolean {
  return /^[^.]*\../.test(name.split(/[\\/:]/).at(-1) ?? "");
}

/** Windows never starts a name without an extension as it stands. */
function windowsCandidates(name: string, file: string, extensions: readonly string[]): string[] {
  return [
    ...(hasExtension(name) ? [file] : []),
    ...extensions.map((extension) => file + extension),
  ];
}
