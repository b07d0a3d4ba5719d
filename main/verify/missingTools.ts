import { existsSync } from "node:fs";
import path from "node:path";
import { isJsonObject } from "../../common/lib/json.js";
import { literally } from "../../common/lib/literally.js";
import { emptySubmodules } from "../copies/emptySubmodules.js";
import { readPackage, type SourcePackage } from "../sources/sourceScanner.js";
import { checkInputKind } from "./checkInputKeys.js";

/**
 * Recognises checks that failed only because something isn't installed. A new copy holds the
 * commit's files alone, and the agent can't be blamed for that.
 */

interface EndedCheck {
  /** The copy in which the check ran. */
  folder: string;
  command: readonly string[];
  exitCode: number | null;
  /** The end of the output. */
  output: string;
}

export interface MissingTool {
  /** The program, package or submodule that wasn't found. Null when the output names none. */
  name: string | null;
  /** The command that brings what the copy lacks, or null. */
  install: string | null;
}

/** Null when nothing shows that something was missing. */
export async function missingToolOf({
  folder,
  command,
  exitCode,
  output,
}: EndedCheck): Promise<MissingTool | null> {
  const module = moduleNotInstalled(command, output);
  if (module !== null) {
    return { name: module, install: `${command[0]} -m pip install ${module}` };
  }
  if (/^(?:error:)?\s*failed to download\b/m.test(output) && usesCargo(folder, command)) {
    return { name: null, install: "cargo fetch" };
  }
  const program = programNotFound(output);
  const install = await missingPackagesOf(folder);
  const isLacking = install !== null && (program !== null || LACKS_PACKAGES.test(output));
  const isMissing = exitCode === SHELL_FOUND_NOTHING && program !== null;
  if (isLacking || isMissing) return { name: program, install };
  const submodule = (await emptySubmodules(folder)).find((name) => isNamed(name, folder, output));
  return submodule === undefined
    ? null
    : { name: submodule, install: "git submodule update --init" };
}

/** What Node.js, Yarn and pnpm say when nothing is installed. */
const LACKS_PACKAGES = new RegExp(
  [
    "\\bCannot find (?:module|package)\\b",
    "Couldn't find the node_modules state file",
    "doesn't seem to have been installed",
    "node_modules missing, did you mean to install\\?",
    "\\bERR_PNPM_VERIFY_DEPS_BEFORE_RUN\\b",
    '\\bCommand "[^"]+" not found$',
    "\\bcommand not found: \\S+$",
  ].join("|"),
  "m",
);

function usesCargo(folder: string, [program = ""]: readonly string[]): boolean {
  return checkInputKind(program) === "rust" || existsSync(path.join(folder, "Cargo.toml"));
}

/** Whether an output names a folder of the copy. The same words within another path don't count. */
function isNamed(name: string, folder: string, output: string): boolean {
  const [place, start] = [name, folder].map(literally);
  return new RegExp(`(?:^|[\\s"'\`(=:])(?:\\.{1,2}/|${start}/)?${place}(?![\\w.-])`, "m").test(
    output,
  );
}

/** The exit code of every shell for a program that it can't find. */
const SHELL_FOUND_NOTHING = 127;

/** The messages of the usual shells, and of `env` in the first line of a script. */
const NOT_FOUND = [
  /^(?:\S*\/)?(?:ba|da|k|z)?sh: (?:(?:line )?\d+: )?([^\s:]+): (?:command )?not found$/gm,
  /^(?:\S*\/)?zsh:\d+: command not found: (\S+)$/gm,
  /^(?:\S*\/)?env: [‘'“"]?([^\s‘’'“”"]+)[’'”"]?: No such file or directory$/gm,
];

function programNotFound(output: string): string | null {
  const text = output.replaceAll("\r\n", "\n");
  return NOT_FOUND.flatMap((said) => [...text.matchAll(said)]).at(-1)?.[1] ?? null;
}

/** The module of `python -m pytest`, if Python said nothing but that it doesn't have it. */
function moduleNotInstalled(command: readonly string[], output: string): string | null {
  const asked = command[command.indexOf("-m") + 1];
  const [, missing] =
    /^.*python[\d.]*(?:\.exe)?: No module named (\S+)$/i.exec(output.trim()) ?? [];
  return command.includes("-m") && missing === asked ? (missing ?? null) : null;
}

/** The command that installs the packages of a copy. Null if it lists none, or has some. */
export async function missingPackagesOf(folder: string): Promise<string | null> {
  const found = await readPackage(folder);
  const { dependencies, devDependencies, workspaces } = found.packageJson;
  const isListed = [dependencies, devDependencies].some(
    (listed) => isJsonObject(listed) && Object.keys(listed).length > 0,
  );
  // An installation also links the packages of such a project to each other.
  const hasParts = workspaces !== undefined || existsSync(path.join(folder, "pnpm-workspace.yaml"));
  if (!isListed && !hasParts) return null;
  // Yarn can keep packages elsewhere and notes them in this file.
  const places = ["node_modules", ".pnp.cjs"];
  if (places.some((name) => existsSync(path.join(folder, name)))) return null;
  return installCommand(found, folder);
}

/** The command that installs the packages of a copy. */
export async function installCommandOf(folder: string): Promise<string> {
  return installCommand(await readPackage(folder), folder);
}

/** None of these may write a lock file, because that would count as the agent's work. */
function installCommand({ packageManager }: SourcePackage, folder: string): string {
  switch (packageManager) {
    case "pnpm":
    case "bun":
      return `${packageManager} install --frozen-lockfile`;
    case "yarn":
      return "yarn install";
    default:
      return existsSync(path.join(folder, "package-lock.json"))
        ? "npm ci"
        : "npm install --no-package-lock";
  }
}
