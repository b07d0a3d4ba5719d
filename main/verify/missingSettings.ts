import { lstat, realpath } from "node:fs/promises";
import path from "node:path";
import { quotedForShell } from "../../common/repository/toldCommand.js";
import { ignoredSecrets } from "../copies/ignoredSecrets.js";
import { isMissing } from "../platform/heldFiles.js";
import { realOrResolved } from "../platform/paths.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { isNamed } from "./missingTools.js";

/**
 * Recognises checks that seem to have failed for want of a file with passwords or keys, such as `.env`.
 * Git ignores it, so a copy has none, and the agent can't be blamed for that. Once the copy has the
 * file, a failure is one again.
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

/** Null when the output names no such file, and no setting in one. */
export async function missingSettingsOf(check: FailedCheck): Promise<MissingSettings | null> {
  const copy = realOrResolved(check.folder);
  const own = await repositoryOfCopy(copy);
  if (own === null) return null;
  const repository = realOrResolved(own);
  const output = check.output.replace(SAID_ANYWAY, "").replaceAll("\\", "/");
  const isSaid = (name: string) => isNamed(name, copy.replaceAll("\\", "/"), output);

  const files: string[] = [];
  for (const name of await ignoredSecrets(repository)) {
    if (await isLacking(copy, name)) files.push(name);
  }
  // Several parts of a project can have such a file. The output often names the one that was tested.
  const sorted = [...files.filter((name) => isSaid(path.posix.dirname(name))), ...files];
  const name =
    files.find(isSaid) ??
    sorted.find((file) => isSaid(path.posix.basename(file))) ??
    (await firstWithSetting(repository, sorted, settingsIn(output, check.environment)));
  return name === undefined
    ? null
    : { name, repository, copy, command: copyCommand(repository, copy, name) };
}

/** What was started, and what `dotenv` reports. It stands there whether tests fail or not. */
const SAID_ANYWAY =
  /^(?:[>$] |.*\binject(?:ing|ed) env \(\d+\)|.* if you're not configuring your environment separately).*$/gm;

async function isLacking(copy: string, name: string): Promise<boolean> {
  const place = path.join(copy, name);
  const around = path.dirname(place);
  // An agent can make a link there, through which the file would get elsewhere.
  if ((await realpath(around).catch(() => null)) !== around) return false;
  return await lstat(place).then(() => false, isMissing);
}

/** Names of one word, such as `PORT`, stand in too many outputs. */
const SETTING = "[A-Z][A-Z0-9]*_[A-Z0-9_]+";
/** One with a value isn't missing. */
const NAMED_SETTING = new RegExp(`(?<!\\w)${SETTING}(?![\\w=])`, "g");
const SETTING_IN_FILE = new RegExp(
  `^[ \\t]*(?:export[ \\t]+)?["']?(${SETTING})["']?[ \\t]*[=:]`,
  "gm",
);

function settingsIn(output: string, environment: NodeJS.ProcessEnv): ReadonlySet<string> {
  const names = output.match(NAMED_SETTING) ?? [];
  // Libraries ask for `NODE_ENV` and the like everywhere, and do without.
  return new Set(names.filter((name) => !name.endsWith("_ENV") && !(name in environment)));
}

/** Larger files hold other things than settings. */
const SETTINGS_BYTES = 1024 * 1024;

async function firstWithSetting(
  repository: string,
  files: readonly string[],
  settings: ReadonlySet<string>,
): Promise<string | undefined> {
  if (settings.size === 0) return undefined;
  for (const name of files) {
    const file = path.join(repository, name);
    const text = await readRegularFileUpTo(file, SETTINGS_BYTES).catch(() => "");
    const declared = text.toString().matchAll(SETTING_IN_FILE);
    if ([...declared].some(([, setting = ""]) => settings.has(setting))) return name;
  }
  return undefined;
}

function copyCommand(repository: string, copy: string, name: string): string | null {
  const places = [repository, copy].map((folder) => quotedForShell(path.join(folder, name)));
  // Both shells of Windows know this word.
  const program = process.platform === "win32" ? "copy" : "cp";
  return places.includes(null) ? null : [program, ...places].join(" ");
}
