import { existsSync } from "node:fs";
import path from "node:path";
import { isJsonObject } from "../../../common/lib/json.js";
import { type ToldCommand, toldCommand } from "../../../common/repository/toldCommand.js";
import { foldersWith } from "../../repository/git/foldersWith.js";
import { readPackage, type SourcePackage } from "../../sources/packageManager.js";

/** How the packages of a project in Node.js get into a copy. */
interface PackageInstall {
  /** The command for whoever works in the copy. */
  command: string;
  /** The command for the operator. */
  told: ToldCommand;
}

export async function packageInstallOf(folder: string): Promise<PackageInstall> {
  return installOf(await readPackage(folder), folder);
}

/** Null if the copy lists no packages. */
export async function listedPackagesOf(folder: string): Promise<PackageInstall | null> {
  const found = await readPackage(folder);
  const { dependencies, devDependencies } = found.packageJson;
  const isListed = [dependencies, devDependencies].some(
    (listed) => isJsonObject(listed) && Object.keys(listed).length > 0,
  );
  return isListed || installsParts(found, folder) ? installOf(found, folder) : null;
}

/** An installation also brings the packages of the project's parts, and links these to each other. */
function installsParts({ packageJson }: SourcePackage, folder: string): boolean {
  const { workspaces } = packageJson;
  return workspaces !== undefined || existsSync(path.join(folder, "pnpm-workspace.yaml"));
}

/** Null if the copy lists no packages, or has some. */
export async function missingPackagesOf(folder: string): Promise<PackageInstall | null> {
  // Yarn can keep packages elsewhere and notes them in this file.
  const places = ["node_modules", ".pnp.cjs"];
  const hasSome = places.some((name) => existsSync(path.join(folder, name)));
  return hasSome ? null : await listedPackagesOf(folder);
}

/** The same for a part of the project that is installed by itself, such as `backend`. */
export async function missingPackagesOfPart(
  folder: string,
  isMeant: (part: string) => boolean,
): Promise<PackageInstall | null> {
  if (installsParts(await readPackage(folder), folder)) return null;
  for (const part of (await foldersWith(folder, "package.json")).filter(isMeant)) {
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

/** Both would link to files of the operator's other projects, which an agent could then change. */
const PNPM_OPTIONS = "--frozen-lockfile --config.package-import-method=clone-or-copy";
const BUN_OPTIONS = "--frozen-lockfile --backend=copyfile";

/** None of these commands may write a lock file, because that would count as the agent's work. */
function installOf({ packageManager }: SourcePackage, folder: string): PackageInstall {
  const install = (command: string, onWindows?: (quoted: string) => string) => ({
    command,
    told: inFolder(folder, command, onWindows),
  });
  switch (packageManager) {
    case "pnpm":
      return install(
        `pnpm install ${PNPM_OPTIONS}`,
        (place) => `pnpm --dir ${place} install ${PNPM_OPTIONS}`,
      );
    case "bun":
      return install(
        `bun install ${BUN_OPTIONS}`,
        (place) => `bun install --cwd ${place} ${BUN_OPTIONS}`,
      );
    case "yarn":
      return install("yarn install");
    default: {
      const words = existsSync(path.join(folder, "package-lock.json"))
        ? "ci"
        : "install --no-package-lock";
      return install(`npm ${words}`, (place) => `npm --prefix ${place} ${words}`);
    }
  }
}

const IS_WINDOWS = process.platform === "win32";

/**
 * Only in the folder itself does Yarn find out which of its versions the project uses, and npm which
 * settings the whole machine has. On Windows, no separator works in both shells.
 */
function inFolder(
  folder: string,
  command: string,
  onWindows = (place: string) => `cd ${place}; ${command}`,
): ToldCommand {
  return toldCommand(folder, command, (place) =>
    IS_WINDOWS ? onWindows(place) : `cd ${place} && ${command}`,
  );
}
