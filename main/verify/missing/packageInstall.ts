import { existsSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { type JsonObject, membersOf, parseJson, textOrEmpty } from "../../../common/lib/json.js";
import { type ToldCommand, toldCommand } from "../../../common/repository/toldCommand.js";
import { findProgram } from "../../platform/findProgram.js";
import { realOrResolved } from "../../platform/paths.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { foldersWith } from "../../repository/git/foldersWith.js";
import {
  listedPackages,
  packageProgram,
  readPackage,
  readPackageJson,
} from "../../sources/packageManager.js";

/** How the packages of a project in Node.js get into a copy. */
interface PackageInstall {
  /** The command for whoever works in the copy. */
  command: string;
  /** The command for the operator. */
  told: ToldCommand;
}

/**
 * A written lock file would count as the agent's work. So these commands write one only if the agent has
 * listed packages, and then it belongs to that.
 */
export async function packageInstallOf(folder: string): Promise<PackageInstall> {
  const program = packageProgram(await readPackage(folder));
  const words = program === "npm" ? await npmWords(folder) : WORDS_IN_COPY[program];
  const command = `${program} ${words}`;
  return { command, told: inFolder(folder, command) };
}

/**
 * With these, nothing links to files of the operator's other projects, which an agent could then change.
 */
const WORDS_IN_COPY = {
  pnpm: "install --config.package-import-method=clone-or-copy",
  bun: "install --backend=copyfile",
  yarn: "install",
};

/** `npm ci` refuses what the lock file doesn't list. Its first version has no such lists. */
async function npmWords(folder: string): Promise<string> {
  const file = path.join(folder, "package-lock.json");
  if (!existsSync(file)) return "install --no-package-lock";
  const locked = await packagesIn(file);
  for (const part of ["", ...(await partsOf(folder, "together"))]) {
    const listed = locked[part];
    const packageJson = await readPackageJson(path.join(folder, part));
    const isLocked = (name: string) => listedPackages(membersOf(listed)).includes(name);
    if (listed !== undefined && !listedPackages(packageJson).every(isLocked)) return "install";
  }
  return "ci";
}

/** What a lock file of npm says of each package, by the folder into which it is installed. */
async function packagesIn(file: string): Promise<JsonObject> {
  const text = await readRegularFile(file, "utf8").catch(() => "");
  return membersOf(membersOf(parseJson(text)).packages);
}

/** Null if the copy lists no packages. */
export async function listedPackagesOf(folder: string): Promise<PackageInstall | null> {
  const packageJson = await readPackageJson(folder);
  const isListed = listedPackages(packageJson).length > 0 || installsParts(packageJson, folder);
  return isListed ? await packageInstallOf(folder) : null;
}

/** An installation also brings the packages of the project's parts, and links these to each other. */
function installsParts({ workspaces }: JsonObject, folder: string): boolean {
  return workspaces !== undefined || existsSync(path.join(folder, "pnpm-workspace.yaml"));
}

/** Null if the copy lists no packages, or has them all. */
export async function missingPackagesOf(folder: string): Promise<PackageInstall | null> {
  const places = ["node_modules", YARNS_NOTES];
  const hasSome = places.some((name) => existsSync(path.join(folder, name)));
  return hasSome && !(await lacksNewPackages(folder)) ? null : await listedPackagesOf(folder);
}

/** The same for a part of the project that is installed by itself, such as `backend`. */
export async function missingPackagesOfPart(
  folder: string,
  isMeant: (part: string) => boolean,
): Promise<PackageInstall | null> {
  for (const part of (await partsOf(folder, "apart")).filter(isMeant)) {
    const missing = await missingPackagesOf(path.join(folder, part));
    if (missing) return missing;
  }
  return null;
}

/** The same for PHP and Elixir. Null unless the output of a check shows that the copy has none. */
export function otherInstallOf(folder: string, output: string): ToldCommand | null {
  const isThere = (name: string) => existsSync(path.join(folder, name));
  const lacks = (list: string, packages: string, words: RegExp) =>
    isThere(list) && !isThere(packages) && words.test(output);
  if (lacks("composer.json", "vendor", WITHOUT_VENDOR)) {
    const command = "composer install";
    return toldCommand(folder, command, (place) => `${command} --working-dir ${place}`);
  }
  return lacks("mix.exs", "deps", WITHOUT_DEPS) ? inFolder(folder, "mix deps.get") : null;
}

/**
 * A line that says that a program or the list of classes wasn't found there, and what Composer says
 * of a program. It also prints the path of each one that it starts. Cmd.exe speaks the system's language,
 * but puts what it didn't find in quotes.
 */
const WITHOUT_VENDOR =
  /^(?=.*(?:not (?:be )?found|o such file|(?:not|to) open|Failed opening|ENOENT|missing)).*\bvendor[\\/](?:autoload\.php|(?:\S+[\\/])?bin\b)|["']vendor\\(?:\S+\\)?bin\\[^"'\s]+["']|^Script .+ handling the \S+ event returned with error code 127$/m;
const WITHOUT_DEPS = /\bthe dependency is not available\b|^Could not find Hex\b/m;

/**
 * Null unless the copy has another version of a package than its lock file names, as after a merge. Only
 * npm notes what it has installed.
 */
export async function outdatedPackagesOf(folder: string): Promise<ToldCommand | null> {
  if (await hasLinkedPackages(folder)) return null;
  const installed = await packagesIn(path.join(folder, "node_modules", ".package-lock.json"));
  const locked = await packagesIn(path.join(folder, "package-lock.json"));
  const isOutdated = Object.keys(installed).some((place) => {
    const [version, named] = [installed, locked].map((all) => membersOf(all[place]).version);
    // Elsewhere lie the project's own parts.
    return place.includes("node_modules/") && version && named && version !== named;
  });
  return isOutdated ? (await packageInstallOf(folder)).told : null;
}

/** The places in the operator's own folder where a package is listed and not installed. */
export async function placesLackingPackages(folder: string): Promise<string[]> {
  const lacking: string[] = [];
  for (const part of new Set([".", ...(await partsOf(folder, "apart"))])) {
    const place = path.join(folder, part);
    const { areHere, lackSome } = await installedPackages(place);
    // Further down, folders without packages are mostly samples, or use those of the project.
    if (lackSome && (areHere || !part.includes("/"))) lacking.push(place);
  }
  return lacking;
}

/** The commands that bring them, but for places that lacked one before. */
export async function newPackagesInstalls(
  folder: string,
  lackedBefore: readonly string[],
): Promise<ToldCommand[]> {
  const lacking = await placesLackingPackages(folder);
  const places = lacking.filter((place) => !lackedBefore.includes(place));
  const installs = places.map(async (place) =>
    inFolder(place, `${packageProgram(await readPackage(place))} install`),
  );
  return await Promise.all(installs);
}

/** Without any, packages lie elsewhere, as they can with Docker. */
export async function lacksNewPackages(folder: string): Promise<boolean> {
  const { areHere, lackSome } = await installedPackages(folder);
  return areHere && lackSome;
}

/**
 * Whether any packages are installed in a folder, and whether one isn't that the project or an installed
 * part of it lists.
 */
async function installedPackages(folder: string): Promise<{ areHere: boolean; lackSome: boolean }> {
  const entryAt = (name: string) => lstat(path.join(folder, name)).catch(() => null);
  const installed = { areHere: false, lackSome: false };
  if (await hasLinkedPackages(folder)) return installed;
  const noted = await notedByYarn(folder);
  for (const part of new Set([".", ...(await partsOf(folder, "together"))])) {
    const place = path.join(folder, part);
    const packageJson = await readPackageJson(place);
    const used = noted.get(part) ?? "";
    const inPart = await readdir(path.join(place, "node_modules")).catch(() => []);
    // Caches have a dot.
    const hasOwn = used !== "" || inPart.some((name) => !name.startsWith("."));
    // An installation links to each part, or brings packages of its own into it.
    const link = `node_modules/${textOrEmpty(packageJson.name) || path.basename(part)}`;
    const isLinked = realOrResolved(path.join(folder, link)) === realOrResolved(place);
    installed.areHere ||= hasOwn;
    for (const name of part === "." || hasOwn || isLinked ? listedPackages(packageJson) : []) {
      const own = path.join(part, "node_modules", name);
      installed.lackSome ||=
        !used.includes(`["${name}",`) &&
        (await entryAt(`node_modules/${name}`)) === null &&
        (await entryAt(own)) === null;
    }
  }
  return installed;
}

/** Through such a link, an installation would change another folder. */
async function hasLinkedPackages(folder: string): Promise<boolean> {
  const entry = await lstat(path.join(folder, "node_modules")).catch(() => null);
  return entry?.isSymbolicLink() === true;
}

/** Yarn can keep packages elsewhere, and notes here which part of the project uses which. */
const YARNS_NOTES = ".pnp.cjs";

async function notedByYarn(folder: string): Promise<ReadonlyMap<string, string>> {
  const text = await readRegularFile(path.join(folder, YARNS_NOTES), "utf8").catch(() => "");
  const parts = text.split('["workspace:').slice(1);
  return new Map(
    parts.map((noted) => {
      const [part = "", used = ""] = noted.split('", {');
      return [part, used.split("}]")[0] ?? ""];
    }),
  );
}

/** The project's parts, if its packages are installed together with theirs, or apart from them. */
async function partsOf(folder: string, how: "together" | "apart"): Promise<string[]> {
  const packageJson = await readPackageJson(folder);
  if (installsParts(packageJson, folder) !== (how === "together")) return [];
  const parts = await foldersWith(folder, "package.json");
  // Samples can come with packages, and nobody installs the others that they list.
  const samples = parts.flatMap((part) => /^(.+?)\/node_modules\//.exec(part)?.[1] ?? []);
  return parts.filter((part) => !samples.some((sample) => `${part}/`.startsWith(`${sample}/`)));
}

const IS_WINDOWS = process.platform === "win32";

/** With these options, a command works from any folder. */
const FOLDER_OPTIONS: Readonly<Record<string, string>> = {
  npm: "--prefix",
  pnpm: "--dir",
  bun: "--cwd",
};

/**
 * Only in the folder itself does Yarn find out which of its versions the project uses, and npm which
 * settings the whole machine has. On Windows, no separator works in both shells.
 */
function inFolder(folder: string, command: string): ToldCommand {
  const [program = ""] = command.split(" ");
  const option = FOLDER_OPTIONS[program];
  // By its bare name, PowerShell takes the `.ps1` beside it, and may run no scripts at first.
  const isScript = IS_WINDOWS && findProgram(`${program}.cmd`) !== null;
  const told = isScript ? command.replace(program, `${program}.cmd`) : command;
  return toldCommand(folder, told, (place) => {
    if (!IS_WINDOWS) return `cd ${place} && ${told}`;
    return option ? `${told} ${option} ${place}` : `cd ${place}; ${told}`;
  });
}
