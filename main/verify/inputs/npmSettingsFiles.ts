import os from "node:os";
import { pathSyntaxOf } from "../../platform/paths.js";
import { checkEnv } from "../checkLaunch.js";
import { findCheckProgram } from "../checkProgram.js";
import type { VerifyCheck } from "../verifyConfig.js";
import { checkInputKind, NPM_GLOBAL_CONFIG, NPM_USER_CONFIG, unique } from "./checkInputKeys.js";

/** Finds npm's user and global settings files for a check. They can make npm run other programs. */

/** The keys of npm's settings files for a check. Empty for a check that doesn't use npm. */
export function npmSettingsKeys(check: VerifyCheck, runCopy: string): string[] {
  return npmSettingsKeysNow(check, runCopy, nodeOnPath(check, runCopy));
}

/**
 * The same without searching for Node.js: `node` is the program that the check would find, or null.
 */
export function npmSettingsKeysNow(
  { command, env }: VerifyCheck,
  runCopy: string,
  node: string | null,
): string[] {
  const [program, ...rest] = command;
  if (checkInputKind(program) !== "node") return [];
  const { platform } = process;
  const context = { platform, home: os.homedir(), node, runCopy, arguments: rest };
  return npmConfigKeys(checkEnv(env), context);
}

function nodeOnPath({ command, env }: VerifyCheck, runCopy: string): string | null {
  if (process.platform === "win32" || checkInputKind(command[0]) !== "node") return null;
  const lookup = findCheckProgram("node", runCopy, { env: checkEnv(env) });
  return lookup.kind === "found" ? lookup.path : null;
}

const NPM_PLACES = ["userconfig", "globalconfig", "prefix"] as const;
type NpmPlace = (typeof NPM_PLACES)[number];

interface NpmSettingsContext {
  platform: NodeJS.Platform;
  /** The operator's home folder, in case the environment doesn't name it. */
  home: string;
  /** The `node` that the check would find. */
  node: string | null;
  runCopy: string;
  /** The check's command without its program. */
  arguments: readonly string[];
}

/**
 * The keys of every settings file that npm might read. They aren't narrowed down to the one it will
 * read, because that would require parsing its options exactly as it does.
 */
export function npmConfigKeys(env: NodeJS.ProcessEnv, context: NpmSettingsContext): string[] {
  const windows = context.platform === "win32";
  const { join, resolve, dirname } = pathSyntaxOf(context.platform);
  const home = (windows ? lastEnv(env, "USERPROFILE") : env.HOME) || context.home;
  const located = (value: string) => {
    if (value === "~") return home;
    return /^~[\\/]/.test(value) ? join(home, value.slice(2)) : resolve(context.runCopy, value);
  };
  const underPrefix = (prefix: string) => NPM_GLOBAL_CONFIG + join(located(prefix), "etc", "npmrc");

  const user = lastEnv(env, "npm_config_userconfig");
  const global = lastEnv(env, "npm_config_globalconfig");
  const givenPrefix = lastEnv(env, "npm_config_prefix");
  const appData = lastEnv(env, "APPDATA");
  const ownPrefix = windows
    ? appData && join(appData, "npm")
    : env.PREFIX || (context.node && dirname(dirname(context.node)));
  const prefix = givenPrefix || ownPrefix;
  const places = npmCommandLinePlaces(context.arguments);

  return unique([
    NPM_USER_CONFIG + (user ? located(user) : join(home, ".npmrc")),
    ...places
      .filter(({ place }) => place === "userconfig")
      .map(({ value }) => NPM_USER_CONFIG + located(value)),
    ...(global ? [NPM_GLOBAL_CONFIG + located(global)] : prefix ? [underPrefix(prefix)] : []),
    ...places
      .filter(({ place }) => place !== "userconfig")
      .map(({ place, value }) =>
        place === "prefix" ? underPrefix(value) : NPM_GLOBAL_CONFIG + located(value),
      ),
  ]);
}

/** The settings files and prefixes in npm's command line, in order. */
function npmCommandLinePlaces(
  commandArguments: readonly string[],
): { place: NpmPlace; value: string }[] {
  const places: { place: NpmPlace; value: string }[] = [];
  for (let at = 0; at < commandArguments.length; at += 1) {
    const argument = commandArguments[at] ?? "";
    if (argument === "--") break;
    if (argument.length < 2 || !argument.startsWith("-")) continue;
    const equals = argument.indexOf("=");
    const place = npmPlaceNamed(equals === -1 ? argument : argument.slice(0, equals));
    if (place === null) continue;
    let value = argument.slice(equals + 1);
    if (equals === -1) {
      const next = commandArguments[at + 1];
      if (next === undefined || /^-{2,}$/.test(next)) continue;
      value = next;
      at += 1;
    }
    if (value !== "") places.push({ place, value });
  }
  return places;
}

/** npm accepts any abbreviation of an option, with any number of dashes. */
function npmPlaceNamed(flag: string): NpmPlace | null {
  if (flag === "-C") return "prefix";
  const name = flag.replace(/^-+/, "").toLowerCase();
  if (name.length < 2 || name === "global") return null;
  return NPM_PLACES.find((place) => place.startsWith(name)) ?? null;
}

/** The last non-empty value. Letter case in the name doesn't matter. */
function lastEnv(env: NodeJS.ProcessEnv, name: string): string | undefined {
  const wanted = name.toLowerCase();
  return Object.entries(env).findLast(([key, value]) => value && key.toLowerCase() === wanted)?.[1];
}
