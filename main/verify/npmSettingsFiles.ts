import os from "node:os";
import { pathSyntaxOf } from "../platform/paths.js";
import { checkInputKind, NPM_GLOBAL_CONFIG, NPM_USER_CONFIG, unique } from "./checkInputKeys.js";
import { checkEnv } from "./checkLaunch.js";
import { findCheckProgram } from "./checkProgram.js";
import type { VerifyCheck } from "./verifyConfig.js";

/** Where npm's user and global settings files lie for one check. They can name other programs. */

/** The keys of npm's settings files for one check; none for a check that doesn't read them. */
export function npmSettingsKeys(check: VerifyCheck, runCopy: string): string[] {
  return npmSettingsKeysNow(check, runCopy, nodeOnPath(check, runCopy));
}

/** The same without a search: `node` is the program that the check would find, or null. */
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
  /** The person's home folder, for an environment that doesn't name it. */
  home: string;
  /** The `node` that the check would find. */
  node: string | null;
  runCopy: string;
  /** The check's command without its program. */
  arguments: readonly string[];
}

/**
 * The keys of every settings file that npm could read. The command line wins over the environment,
 * but telling which file npm takes would mean to read its options exactly as it does.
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

/** The settings files and prefixes that a command line gives npm, in order. */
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

/** npm takes any shortening of an option, with any number of dashes. */
function npmPlaceNamed(flag: string): NpmPlace | null {
  if (flag === "-C") return "prefix";
  const name = flag.replace(/^-+/, "").toLowerCase();
  if (name.length < 2 || name === "global") return null;
  return NPM_PLACES.find((place) => place.startsWith(name)) ?? null;
}

/** The last value that isn't empty, the name in any letter case. */
function lastEnv(env: NodeJS.ProcessEnv, name: string): string | undefined {
  const wanted = name.toLowerCase();
  return Object.entries(env).findLast(([key, value]) => value && key.toLowerCase() === wanted)?.[1];
}
