import { lstat, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isSecretFile } from "../../../common/lib/secretFileNames.js";
import { quotedForShell } from "../../../common/repository/toldCommand.js";
import { ignoredModules, ignoredSecrets } from "../../copies/ignoredFiles.js";
import { isMissing } from "../../platform/heldFiles.js";
import { realOrResolved } from "../../platform/paths.js";
import { readRegularFileUpTo } from "../../platform/regularFiles.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { isNamed, modulesNotFound } from "./missingTools.js";

/**
 * Finds the file with passwords or keys, such as `.env` or Python's `config.py`, that a failed check
 * may have needed. Git ignores it, so a copy has none. Whether that was the cause, only the operator
 * can tell.
 */

interface FailedCheck {
  /** The copy in which the check ran. */
  folder: string;
  environment: NodeJS.ProcessEnv;
  /** The end of the output. */
  output: string;
}

export interface MissingSettings {
  /** The file, relative to both folders. */
  name: string;
  /** The operator's folder, which has it. */
  repository: string;
  copy: string;
  /** Copies the file, from any folder. Null if a shell would change one of the paths. */
  command: string | null;
}

/**
 * Null when the copy lacks nothing that the output names, and has the `.env` of the project and of
 * the part that was tested.
 */
export async function missingSettingsOf(check: FailedCheck): Promise<MissingSettings | null> {
  const copy = realOrResolved(check.folder);
  const own = await repositoryOfCopy(copy);
  if (own === null) return null;
  const repository = realOrResolved(own);
  const output = check.output.replaceAll("\\", "/");
  const isSaid = (name: string) => isNamed(name, copy.replaceAll("\\", "/"), output);

  const lacked: { name: string; settings: readonly string[] }[] = [];
  const unfound = modulesNotFound(output).filter((module) => SETTINGS_MODULE.test(module));
  const modules = await ignoredModules(repository, unfound);
  for (const name of [...modules, ...(await ignoredSecrets(repository))]) {
    if (!(await isLacking(copy, name))) continue;
    const had = [...Object.keys(check.environment), ...(await declaredBeside(copy, name))];
    const declared = await declaredIn(path.join(repository, name));
    lacked.push({ name, settings: declared.filter((setting) => !had.includes(setting)) });
  }
  // Several parts of a project can have such a file. The output often names the one that was tested.
  const sorted = [...lacked.filter(({ name }) => isSaid(path.posix.dirname(name))), ...lacked];
  const named = new Set(output.match(NAMED_SETTING));
  const found =
    sorted.find(({ name }) => modules.includes(name)) ??
    lacked.find(({ name }) => isSaid(name)) ??
    sorted.find(({ name }) => isSaid(path.posix.basename(name))) ??
    sorted.find(({ settings }) => settings.some((setting) => named.has(setting))) ??
    // Many programs don't say which setting they miss.
    sorted.find(({ name, settings }) => {
      const { dir, base } = path.posix.parse(name);
      return base === ".env" && settings.length > 0 && (dir === "" || isSaid(dir));
    });
  if (!found) return null;
  const { name } = found;
  return { name, repository, copy, command: copyCommand(repository, copy, name) };
}

/**
 * Modules of Python with settings. With a copy of one that was made from other files, a check would
 * pass also where these are broken.
 */
const SETTINGS_MODULE = /(?:conf(?:ig)?|settings?|secrets?|credentials|local|keys?)$/i;

/** Names of one word, such as `PORT`, stand in too many outputs. */
const NAMED_SETTING = /\b[A-Z][A-Z0-9]*_[A-Z0-9_]+\b/g;

async function isLacking(copy: string, name: string): Promise<boolean> {
  const place = path.join(copy, name);
  const around = path.dirname(place);
  // An agent can make a link there, through which the file would get elsewhere.
  if ((await realpath(around).catch(() => null)) !== around) return false;
  return await lstat(place).then(() => false, isMissing);
}

/** Projects have several such files in one folder, with the same settings. */
async function declaredBeside(copy: string, name: string): Promise<string[]> {
  const folder = path.dirname(path.join(copy, name));
  const names = await readdir(folder).catch(() => []);
  const others = names.filter((other) => other.startsWith(".env") && isSecretFile(other));
  const declared = others.slice(0, MOST_READ).map((other) => declaredIn(path.join(folder, other)));
  return (await Promise.all(declared)).flat();
}

/** An agent can leave any number of them there. */
const MOST_READ = 10;
const DECLARED_SETTING = /^[ \t]*(?:export[ \t]+)?["']?(\w+)["']?[ \t]*[=:]/gm;
/** Larger files hold other things than settings. */
const SETTINGS_BYTES = 1024 * 1024;

async function declaredIn(file: string): Promise<string[]> {
  const text = await readRegularFileUpTo(file, SETTINGS_BYTES).catch(() => "");
  return [...text.toString().matchAll(DECLARED_SETTING)].map(([, setting = ""]) => setting);
}

function copyCommand(repository: string, copy: string, name: string): string | null {
  const places = [repository, copy].map((folder) => quotedForShell(path.join(folder, name)));
  // Both shells of Windows know this word.
  const program = process.platform === "win32" ? "copy" : "cp";
  return places.includes(null) ? null : [program, ...places].join(" ");
}
