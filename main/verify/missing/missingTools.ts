import { existsSync } from "node:fs";
import path from "node:path";
import { literally } from "../../../common/lib/literally.js";
import {
  quotedForShell,
  type ToldCommand,
  toldCommand,
} from "../../../common/repository/toldCommand.js";
import { emptySubmodules } from "../../copies/emptySubmodules.js";
import { ignoredModules } from "../../copies/ignoredFiles.js";
import { findProgram } from "../../platform/findProgram.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { askGit } from "../../repository/git/runner.js";
import { NOT_RECOGNIZED_CHARS, resolveCheckSpawn } from "../checkLaunch.js";
import { cmdExtensions } from "../checkProgram.js";
import { checkInputKind } from "../inputs/checkInputKeys.js";
import {
  lacksNewPackages,
  missingPackagesOf,
  missingPackagesOfPart,
  otherInstallOf,
  packageInstallOf,
} from "./packageInstall.js";

/**
 * Recognises checks that failed only because something isn't installed. A new copy holds the
 * commit's files alone, and the agent can't be blamed for that.
 */

export interface EndedCheck {
  /** The copy in which the check ran. */
  folder: string;
  command: readonly [string, ...string[]];
  exitCode: number | null;
  /** The end of the output. */
  output: string;
  /** The Pythons that ran. */
  pythons: readonly string[];
}

export interface MissingTool {
  /** The program, package or submodule that wasn't found. Null when the output names none. */
  name: string | null;
  /** The command that brings it, or null. */
  install: ToldCommand | null;
  /** The Pythons or environments that lack it. */
  pythons?: readonly string[];
}

/** Null when nothing shows that something was missing. */
export async function missingToolOf(
  ended: EndedCheck,
  platform: NodeJS.Platform = process.platform,
): Promise<MissingTool | null> {
  const { folder, command, exitCode, output, pythons } = ended;
  const started = moduleNotStarted(command, output);
  if (started !== null) {
    const [python = command[0] ?? ""] = pythons;
    const program = /\s/.test(python) ? (quotedForShell(python) ?? command[0]) : python;
    const install = { text: `${program} -m pip install ${started}`, folder: null };
    return { name: started, install, pythons };
  }
  const unfound = notInOwnEnvironment(output);
  if (unfound !== null)
    return { name: unfound, install: null, pythons: ["the copy’s environment"] };
  const imported = await moduleNotInstalled(folder, output);
  if (imported !== undefined) return { name: imported, install: null, pythons };
  if (couldNotDownload(output) && usesCargo(folder, command)) {
    const fetch = (place: string) => `cargo fetch --manifest-path ${place}`;
    const manifest = path.join(folder, "Cargo.toml");
    return { name: null, install: toldCommand(manifest, "cargo fetch", fetch) };
  }
  const other = otherInstallOf(folder, output);
  if (other !== null) return { name: null, install: other };
  const packages =
    (await missingPackagesOf(folder)) ??
    (await missingPackagesOfPart(folder, (part) => runsIn(part, ended)));
  const byCmd = packages !== null && resolveCheckSpawn(command, platform);
  const program = programNotFound(output) ?? (byCmd ? programNotFoundByCmd(output) : null);
  const isLacking = packages !== null && (program !== null || LACKS_PACKAGES.test(output));
  const isMissing = exitCode === SHELL_FOUND_NOTHING && program !== null;
  if (isLacking || isMissing) {
    return { name: program, install: packages?.told ?? (await installToTry(ended)) };
  }
  const submodule = (await emptySubmodules(folder)).find((name) => isNamed(name, folder, output));
  return submodule === undefined ? null : { name: submodule, install: fetchSubmodules(folder) };
}

/** The options of package managers and `make` for the folder in which they run. */
const RUN_FOLDER = /^(?:--prefix|--cwd|--dir|-C)$/;

/** Whether a check judges this part of the project alone, as with `npm --prefix backend test`. */
function runsIn(part: string, { folder, command }: EndedCheck): boolean {
  const places = command.flatMap((word, at) =>
    RUN_FOLDER.test(command[at - 1] ?? "") ? word : (/^cd (\S+) &&/.exec(word)?.[1] ?? []),
  );
  return places.some((place) => path.resolve(folder, place) === path.join(folder, part));
}

/**
 * Brings new packages, or those of the part that a check names, if it may have needed them. Their absence
 * excuses no failed check, since tests of other parts can say such words too.
 */
export async function installToTry(ended: EndedCheck): Promise<ToldCommand | null> {
  const { folder, command, output } = ended;
  if (await lacksNewPackages(folder)) return (await packageInstallOf(folder)).told;
  const program = programNotFound(output);
  // Package managers print what they start. Programs that others start don't lie in packages.
  const isStarted = (line: string) =>
    PRINTED.test(line) && line.split(/\s/).includes(program ?? "");
  const isLacking = program ? output.split("\n").some(isStarted) : LACKS_PACKAGES.test(output);
  if (!isLacking) return null;
  const said = `${command.join(" ")}\n${output}`;
  const isMeant = (part: string) => isNamed(part, folder, said);
  return (await missingPackagesOfPart(folder, isMeant))?.told ?? null;
}

/** Gets the files of a copy's submodules. */
export function fetchSubmodules(folder: string): ToldCommand {
  const words = "submodule update --init";
  return toldCommand(folder, `git ${words}`, (place) => `git -C ${place} ${words}`);
}

/** Pytest's exit code when it found no test, which newer versions of unittest share. */
const NO_TESTS = 5;
/** The last words of CTest, Django and older versions of unittest, which pass then. */
export const PASSED_WITHOUT_TESTS =
  /(?:No tests were found!!!|No test configuration file found!\s+\*+|Ran 0 tests in \S+\s+(?:OK|NO TESTS RAN))\s*$/;
/**
 * One check can run several suites, of which only the last has no tests. Only the whole output tells
 * whether one of them failed.
 */
const OTHERS_PASSED =
  /^(?!.*\nFAILED\b).*\nRan [1-9]\d* tests? in .*\nRan 0 tests in \S+\s+(?:OK|NO TESTS RAN)\s*$/s;

export function foundNoTests(
  { exitCode, output }: Pick<EndedCheck, "exitCode" | "output">,
  isWhole: boolean,
) {
  if (exitCode === 0) {
    return PASSED_WITHOUT_TESTS.test(output) && !(isWhole && OTHERS_PASSED.test(output));
  }
  return exitCode === NO_TESTS && /\bno tests ran\b|\b\d+ deselected\b/i.test(output);
}

/** What Node.js, its package managers and bundlers say when something isn't installed. */
const LACKS_PACKAGES = new RegExp(
  [
    // Nest puts a colour code right before it.
    "(?:\\b|\\[\\d*m)Cannot find (?:module|package|type definition file)\\b",
    "\\b(?:[Ff]ailed to|Can't|Could not) resolve (?:import )?[\"']",
    "Couldn't find the node_modules state file",
    "doesn't seem to have been installed",
    "isn't declared in (?:your|its) dependencies",
    "node_modules missing, did you mean to install\\?",
    "\\bERR_PNPM_VERIFY_DEPS_BEFORE_RUN\\b",
    '\\bCommand "[^"]+" not found$',
    "\\bcommand not found: \\S+$",
  ].join("|"),
  "m",
);

const COULD_NOT_DOWNLOAD =
  /^(?:error:)?\s*failed to download\b|^Caused by:\s+download of config\.json failed$/m;

/** Once tests have run, the words are one of theirs. */
function couldNotDownload(output: string): boolean {
  return COULD_NOT_DOWNLOAD.test(output) && !/^test result: /m.test(output);
}

function usesCargo(folder: string, [program = ""]: readonly string[]): boolean {
  return checkInputKind(program) === "rust" || existsSync(path.join(folder, "Cargo.toml"));
}

/** Whether an output names a place in the copy. The same words within another path don't count. */
export function isNamed(name: string, folder: string, output: string): boolean {
  const [place, start] = [name, folder].map(literally);
  return new RegExp(
    `(?:^|[\\s"'\`(=:])(?:\\.{1,2}/|${start}/)?${place}(?![\\w-]|\\.\\w)`,
    "m",
  ).test(output);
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
  // Bun begins each line with the package and its script.
  const [, start = ""] = /^(\S+ \S+: )Exited with code 127$/m.exec(text) ?? [];
  const said = text.replaceAll(start, "");
  return NOT_FOUND.flatMap((message) => [...said.matchAll(message)]).at(-1)?.[1] ?? null;
}

/** How the line begins in which a package manager prints the command that it starts. */
const PRINTED = /^(?:[>$]|npm notice run) /;

/** Such a command, and then its program in quotes. So begins what cmd.exe says in every language. */
const PRINTED_AND_QUOTED = new RegExp(
  PRINTED.source + /(?:.*&& *)?([^\s'"]+)(?: .*)?\n(?:.*\n)*?(?:[^\s:'"]+ ){0,2}(['"])\1\2/.source,
  "m",
);

function programNotFoundByCmd(output: string): string | null {
  if (output.length >= NOT_RECOGNIZED_CHARS) return null;
  const program = PRINTED_AND_QUOTED.exec(output.replaceAll("\r\n", "\n"))?.[1] ?? "";
  // Where there is one, it ran, and its tests say such a thing.
  const isThere = findProgram(program, { endings: cmdExtensions(process.env) }) !== null;
  return program === "" || isThere ? null : program;
}

/** The module of `python -m pytest`, if Python said nothing but that it doesn't have it. */
function moduleNotStarted(command: readonly string[], output: string): string | null {
  const asked = command[command.indexOf("-m") + 1];
  const [, missing] =
    /^.*python[\d.]*(?:\.exe)?: No module named (\S+)$/i.exec(output.trim()) ?? [];
  return command.includes("-m") && missing === asked ? (missing ?? null) : null;
}

const NOT_IN_ENVIRONMENT =
  /^(?:Command not found: (?=\S+$)|Error: the command (?=.* could not be found within ))(\S+)/;

/**
 * The program that Poetry or Pipenv didn't find. They make an environment for each folder, and that of a
 * new copy is empty. Only what started them can say something after it: tests would go on.
 */
function notInOwnEnvironment(output: string): string | null {
  const lines = output.trimEnd().split(/\r?\n/);
  const last = lines.findLast((line) => !/^(?:make\b.*|task|error): /.test(line)) ?? "";
  return NOT_IN_ENVIRONMENT.exec(last)?.[1] ?? null;
}

/** What Python says of a module that it should import, and of one that it should start. */
const NO_MODULE =
  /^(?:(?:E +)?ModuleNotFoundError: No module named '|(?:\/|[A-Z]:).*python[\d.]*(?:\.exe)?: No module named )(\w[\w.]*)(?:'|\r?$)/gim;

/** The modules that Python didn't find, such as `shop.config`. */
export function modulesNotFound(output: string): string[] {
  return [...new Set([...output.matchAll(NO_MODULE)].map(([, name = ""]) => name))];
}

/** A module that Python didn't find, and that neither the work nor the operator's folder contains. */
async function moduleNotInstalled(folder: string, output: string): Promise<string | undefined> {
  for (const module of modulesNotFound(output)) {
    const [name = ""] = module.split(".");
    const places = [folder, (await repositoryOfCopy(folder)) ?? []].flat();
    const isOwn = await Promise.all(places.map((place) => containsModule(place, name)));
    if (!isOwn.some(Boolean)) return name;
  }
  return undefined;
}

async function containsModule(folder: string, name: string): Promise<boolean> {
  const files = [`:(glob)**/${name}.py`, `:(glob)**/${name}/**/*.py`];
  const list = ["ls-files", "--cached", "--others", "--exclude-standard", "--", ...files];
  const found = await askGit(folder, list);
  if (!found.ok || found.value !== "") return true;
  // A package called like an ignored `config.py` would be a stranger's.
  return (await ignoredModules(folder, [name])).length > 0;
}
