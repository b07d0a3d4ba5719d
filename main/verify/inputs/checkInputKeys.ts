import { hasFolder, isFullPath } from "../../platform/findProgram.js";
import { comparableName, pathSyntaxOf } from "../../platform/paths.js";
import { hasExtension, isRelativeToDrive } from "../checkProgram.js";

/**
 * Determines which files and folders decide which program a check really runs, and the keys that
 * name them. `.npmrc` lies in the isolated copy, `../../.npmrc` two folders above it, and npm's
 * settings files elsewhere have a prefix. The companion program uses the same keys.
 */

type Platform = NodeJS.Platform;

/** The folder of installed programs in the copy. */
export const PACKAGES_KEY = "node_modules/.bin";
export const NPM_USER_CONFIG = "npm-userconfig:";
export const NPM_GLOBAL_CONFIG = "npm-globalconfig:";

const KIND_ORDER = ["node", "uv", "go", "rust"] as const;
type CheckInputKind = (typeof KIND_ORDER)[number];

const KIND_PROGRAMS: Record<CheckInputKind, readonly string[]> = {
  node: ["npm", "npx", "pnpm", "pnpx", "yarn", "yarnpkg", "bun", "bunx", "corepack"],
  uv: ["uv", "uvx"],
  go: ["go"],
  rust: ["cargo"],
};

interface KindInput {
  path: string;
  /** Recorded for the copy itself. */
  here: boolean;
  /** Recorded for every folder above the copy. */
  above: boolean;
}

const everywhere = (path: string): KindInput => ({ path, here: true, above: true });

const KIND_INPUTS: Record<CheckInputKind, readonly KindInput[]> = {
  node: [
    everywhere(PACKAGES_KEY),
    everywhere(".npmrc"),
    everywhere(".yarnrc"),
    everywhere(".yarnrc.yml"),
    { path: "bunfig.toml", here: true, above: false },
    { path: "pnpm-workspace.yaml", here: false, above: true },
    { path: "package.json", here: false, above: true },
  ],
  uv: [everywhere("uv.toml"), everywhere(".python-version")],
  go: [everywhere("go.work")],
  rust: [
    everywhere(".cargo/config.toml"),
    everywhere(".cargo/config"),
    everywhere("rust-toolchain.toml"),
    everywhere("rust-toolchain"),
  ],
};

export function checkInputKind(
  program: string,
  platform: Platform = process.platform,
): CheckInputKind | null {
  const name =
    platform === "win32"
      ? lastPart(program, /[\\/:]/)
          .toLowerCase()
          .replace(/\.(?:exe|cmd|bat|com|ps1)$/, "")
      : lastPart(program, "/");
  return KIND_ORDER.find((kind) => KIND_PROGRAMS[kind].includes(name)) ?? null;
}

/** The keys that affect one check. `depth` is the number of folders above the copy. */
export function checkInputKeys(
  command: readonly string[],
  depth: number,
  platform: Platform = process.platform,
  runCopy?: string,
): string[] {
  const program = command[0] ?? "";
  const kind = checkInputKind(program, platform);
  return unique([
    ...(kind === null ? [] : kindKeys(kind, depth)),
    ...programInputKeys(program, platform, runCopy),
  ]);
}

/**
 * The keys to record when a task starts. They cover every kind of check, because the list of checks
 * may change later.
 */
export function captureInputKeys(
  commands: readonly (readonly string[])[],
  depth: number,
  platform: Platform = process.platform,
  runCopy?: string,
): string[] {
  return unique([
    ...KIND_ORDER.flatMap((kind) => kindKeys(kind, depth)),
    ...commands.flatMap(([program = ""]) => programInputKeys(program, platform, runCopy)),
  ]);
}

export function kindKeys(kind: CheckInputKind, depth: number): string[] {
  return KIND_INPUTS[kind].flatMap(({ path, here, above }) => [
    ...(here ? [path] : []),
    ...Array.from({ length: above ? depth : 0 }, (_, index) => "../".repeat(index + 1) + path),
  ]);
}

/**
 * The keys for a program that is given as a path in the copy, including every file extension that
 * would be tried.
 */
export function programInputKeys(
  program: string,
  platform: Platform = process.platform,
  runCopy?: string,
): string[] {
  if (!hasFolder(program, platform)) return [];
  const parts = isFullPath(program, platform)
    ? partsBelow(program, runCopy, platform)
    : isRelativeToDrive(program, platform)
      ? []
      : pathParts(program, platform);
  if (parts.length === 0 || parts.includes("..")) return [];
  const key = parts.join("/");
  if (platform !== "win32") return [key];
  return [...(hasExtension(key) ? [key] : []), `${key}.com`, `${key}.exe`];
}

function partsBelow(file: string, runCopy: string | undefined, platform: Platform): string[] {
  if (runCopy === undefined) return [];
  const [inner, outer] = [pathParts(file, platform), pathParts(runCopy, platform)];
  const isBelow =
    inner.length > outer.length &&
    outer.every(
      (part, index) =>
        comparableName(part, platform) === comparableName(inner[index] ?? "", platform),
    );
  return isBelow ? inner.slice(outer.length) : [];
}

function pathParts(value: string, platform: Platform): string[] {
  return value
    .split(platform === "win32" ? /[\\/]/ : "/")
    .filter((part) => part !== "" && part !== ".");
}

export function isNpmConfigKey(key: string): boolean {
  return key.startsWith(NPM_USER_CONFIG) || key.startsWith(NPM_GLOBAL_CONFIG);
}

export function isInRunCopyKey(key: string): boolean {
  return !key.startsWith("../") && !isNpmConfigKey(key);
}

export function isAboveBinFolder(key: string): boolean {
  return /^(?:\.\.\/)+node_modules\/\.bin$/.test(key);
}

/** The number of folders above a folder, up to the root. */
export function foldersAbove(folder: string, platform: Platform = process.platform): number {
  const syntax = pathSyntaxOf(platform);
  let depth = 0;
  let current = syntax.resolve(folder);
  for (let parent = syntax.dirname(current); parent !== current; parent = syntax.dirname(current)) {
    current = parent;
    depth += 1;
  }
  return depth;
}

/** The absolute path for a key. */
export function inputPath(
  runCopy: string,
  key: string,
  platform: Platform = process.platform,
): string {
  if (isNpmConfigKey(key)) return key.slice(key.indexOf(":") + 1);
  return pathSyntaxOf(platform).join(runCopy, ...key.split("/"));
}

/**
 * Puts single files first and the largest folder last, so that a time limit cuts off the most
 * expensive part.
 */
export function orderCheapestFirst(keys: readonly string[]): string[] {
  const cost = (key: string) => (key === PACKAGES_KEY ? 2 : isAboveBinFolder(key) ? 1 : 0);
  return keys.toSorted((one, other) => cost(one) - cost(other));
}

export function unique(keys: readonly string[]): string[] {
  return [...new Set(keys)];
}

function lastPart(value: string, separator: string | RegExp): string {
  return value.split(separator).at(-1) ?? "";
}
