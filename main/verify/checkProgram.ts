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
 * Finds the program of a check, or the reason why there is none. A check runs in a copy to which an
 * agent can write, so a bare name never refers to a program there.
 */

type Environment = NodeJS.ProcessEnv;

export type CheckProgramLookup =
  | { kind: "found"; path: string }
  /**
   * A relative entry of PATH leads into the isolated copy, where there is a program of this name.
   */
  | { kind: "in-run-copy"; entry: string; path: string }
  | { kind: "not-found" }
  /** The path exists but can't be started in this way. */
  | { kind: "not-runnable"; path: string; folder: boolean };

interface CheckProgramOptions {
  /** The environment that the check will get. */
  env?: Environment;
  platform?: NodeJS.Platform;
  /** On Windows, the check is started through cmd.exe, which tries more file extensions. */
  shell?: boolean;
}

const SCRIPT_ENDINGS = [".bat", ".cmd"];
const CMD_EXTENSIONS = [...NATIVE_ENDINGS, ...SCRIPT_ENDINGS];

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

  // On Windows, a script can be started only through cmd.exe.
  const unrunnable = (file: string) =>
    (windows ? (shell ? [] : SCRIPT_ENDINGS.map((ending) => file + ending)) : [file]).find(
      (candidate) => statusOf(candidate)?.isFile(),
    );
  let notRunnable: string | undefined;
  for (const entry of pathEntries(pathValue(env, platform) ?? "", platform)) {
    const folder = windows ? unquoted(entry) : entry || ".";
    if (isFullPath(folder, platform)) {
      const file = syntax.join(folder, name);
      const path = firstRunnable(file);
      if (path !== undefined) return { kind: "found", path };
      notRunnable ??= unrunnable(file);
    } else if (folder !== "" && !isRelativeToDrive(folder, platform)) {
      const path = firstRunnable(syntax.join(workspace, folder, name));
      if (path !== undefined) return { kind: "in-run-copy", entry, path };
    }
  }
  return notRunnable === undefined
    ? { kind: "not-found" }
    : { kind: "not-runnable", path: notRunnable, folder: false };
}

/** The first relative entry in a PATH value, or null. */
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

/** On Windows, `C:tool` and `\tool` depend on this process's current drive. */
export function isRelativeToDrive(value: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" && /^(?:[a-z]:|[\\/])/i.test(value);
}

/** Whether a Windows file name has an extension. */
export function hasExtension(name: string): boolean {
  return /^[^.]*\../.test(name.split(/[\\/:]/).at(-1) ?? "");
}

/** Windows never starts a program without adding an extension if the name has none. */
function windowsCandidates(name: string, file: string, extensions: readonly string[]): string[] {
  return [
    ...(hasExtension(name) ? [file] : []),
    ...extensions.map((extension) => file + extension),
  ];
}
