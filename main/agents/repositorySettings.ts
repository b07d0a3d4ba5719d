import { existsSync } from "node:fs";
import path from "node:path";
import type {
  RepositorySettings,
  SettingsAnswer,
  SettingsPlace,
} from "../../common/agents/repositorySettings.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  parseJson,
  textOrAbsent,
  textsIn,
} from "../../common/lib/json.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { selfAndAncestors } from "../platform/folderOverlap.js";
import { isMissing } from "../platform/heldFiles.js";
import { normalizedPath, realOrResolved } from "../platform/paths.js";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { sha256 } from "../platform/sha256.js";
import { repositoryOfCopy, worktreesRoot } from "../repository/copyPlaces.js";
import { workTreeAround } from "../repository/git/folders.js";
import { tryGit } from "../repository/git/runner.js";
import { whyNotLookedAt } from "../repository/knownRepositories.js";
import { loadVerifyConfig } from "../verify/verifyConfig.js";
import {
  approveLaunchCommand,
  isLaunchCommandApproved,
  revokeLaunchCommand,
} from "./launchConsent.js";
import { claudeStateFile, settingsFolderOf } from "./settingsFolders.js";

/**
 * A repository can bring settings for Claude Code. They name programs to start, and the server that
 * gets the operator's sign-in. Opened by hand, Claude Code asks first whether the repository is
 * trusted. Run without a window, it uses them at once, so Ostrand asks in its place.
 */

/** In a copy, Claude Code also uses the one that lies in the repository's own folder. */
const LOCAL_SETTINGS = ".claude/settings.local.json";
const SETTINGS = [".claude/settings.json", LOCAL_SETTINGS];
/** Claude Code also starts the tool servers that this file names in any folder above. */
const TOOL_SERVERS = ".mcp.json";
const MAX_BYTES = 256 * 1024;

/** The texts by their place: relative to the copy, or the whole path if they lie elsewhere. */
type SettingsFiles = ReadonlyMap<string, string>;

/** Whether Claude Code may use the settings there. Without any, nothing speaks against it. */
export async function mayUseSettings(place: SettingsPlace, consentStore: string): Promise<boolean> {
  try {
    const found = await settingsAt(place);
    return !found || ["trusted", "byHand"].includes(await answerOn(found, consentStore));
  } catch {
    // Nobody can tell what they say.
    return false;
  }
}

/**
 * The folder, if its settings will count when Claude Code is run for it. They can also sign it in.
 */
export async function folderWithSettings(
  folder: string,
  consentStore: string,
): Promise<string | null> {
  // Git doesn't say which settings are there.
  if ((await whyNotLookedAt(folder)) !== null) return null;
  const isCopy = repositoryBesideCopy(folder) !== null;
  const place = isCopy ? { copy: folder } : { repository: folder };
  return (await mayUseSettings(place, consentStore)) ? folder : null;
}

/** What a repository brings, and what the operator has said of it. Null if it brings no settings. */
export async function settingsOf(
  place: SettingsPlace,
  consentStore: string,
): Promise<RepositorySettings | null> {
  const found = await settingsAt(place);
  if (!found) return null;
  const { repository, files, checks, fingerprint } = found;
  const answer = await answerOn(found, consentStore);
  return { repository, ...effectsOf(files), checks: await checks(), fingerprint, answer };
}

/** Keeps the answer for this repository and this content of its files. */
export async function judgeSettings(
  place: SettingsPlace,
  { fingerprint, isTrusted }: { fingerprint: string; isTrusted: boolean },
  consentStore: string,
): Promise<void> {
  const found = await settingsAt(place);
  if (found?.fingerprint !== fingerprint) {
    throw new Error(
      "The repository's settings have changed since you were asked. Start again to see them.",
    );
  }
  const [given, other] = isTrusted
    ? (["trusted", "declined"] as const)
    : (["declined", "trusted"] as const);
  await revokeLaunchCommand(consentStore, scopeOf(found, other), fingerprint);
  await approveLaunchCommand(consentStore, scopeOf(found, given), fingerprint);
}

interface FoundSettings {
  repository: string;
  files: SettingsFiles;
  /** A change of these doesn't repeat the question. */
  checks: () => Promise<string[]>;
  fingerprint: string;
}

async function settingsAt({ copy, repository }: SettingsPlace): Promise<FoundSettings | null> {
  const isThere = copy !== undefined && existsSync(copy);
  const place = isThere ? copy : repository && (workTreeAround(repository) ?? repository);
  if (!place) return null;
  const own = (await repositoryOfCopy(place)) ?? place;
  const read = isThere ? readerOf(place) : readerOfNewCopy(place);
  const files = await collect(isThere ? place : path.join(worktreesRoot(place), "copy"), own, read);
  if (files.size === 0) return null;
  const fingerprint = sha256(JSON.stringify([...files]));
  return { repository: own, files, checks: () => checksIn(place, read), fingerprint };
}

type Answer = Extract<SettingsAnswer, "trusted" | "declined">;

function scopeOf({ repository }: FoundSettings, answer: Answer): string {
  return `claude-settings:${answer}:${normalizedPath(realOrResolved(repository))}`;
}

async function answerOn(found: FoundSettings, consentStore: string): Promise<SettingsAnswer> {
  if (await isTrustedByHand(found)) return "byHand";
  for (const answer of ["trusted", "declined"] as const) {
    const scope = scopeOf(found, answer);
    if (await isLaunchCommandApproved(consentStore, scope, found.fingerprint)) return answer;
  }
  return "none";
}

/** Whether the operator told Claude Code itself that he trusts the repository. */
async function isTrustedByHand({ repository }: FoundSettings): Promise<boolean> {
  const place = normalizedPath(realOrResolved(repository));
  const state = await readRegularFile(claudeStateFile(), "utf8").catch(() => "");
  return Object.entries(membersOf(membersOf(parseJson(state)).projects)).some(
    ([known, project]) =>
      normalizedPath(known) === place && membersOf(project).hasTrustDialogAccepted === true,
  );
}

/**
 * The tool servers that the operator declined when Claude Code asked him. It keeps that in a file of
 * the repository's folder that no copy has.
 */
export async function declinedToolServers(folder: string): Promise<string[]> {
  const repository = await repositoryOfCopy(folder);
  if (repository === null) return [];
  const own = await textAt(path.join(repository, LOCAL_SETTINGS)).catch(() => null);
  return textsIn(membersOf(parseJson(own ?? "")).disabledMcpjsonServers);
}

/** Where companies put settings for Claude Code. These can refuse it something in many ways. */
export const MANAGED_SETTINGS: readonly string[] = [
  "/etc/claude-code",
  "/Library/Application Support/ClaudeCode",
  "/Library/Managed Preferences/com.anthropic.claudecode.plist",
  "C:\\Program Files\\ClaudeCode",
];

/** A list that isn't empty, also in a file that isn't valid. */
const REFUSALS = /"(?:deny|ask)"\s*:\s*\[\s*[^\]\s]/;

/**
 * Whether Claude Code's settings refuse it anything, or have it ask. Such rules count from the folder in
 * which it runs, so in a copy they don't protect what lies in the repository's own.
 */
export async function hasRefusals(
  repository: string,
  managedSettings: readonly string[],
): Promise<boolean> {
  if (managedSettings.some((place) => existsSync(place))) return true;
  // The second one holds what his company has set for his account.
  const ofUser = ["settings.json", "remote-settings.json"];
  const files = [
    ...ofUser.map((name) => path.join(settingsFolderOf("claude"), name)),
    ...SETTINGS.map((name) => path.join(repository, name)),
  ];
  const texts = await Promise.all(files.map(textAt)).catch(() => null);
  return texts?.some((text) => REFUSALS.test(text ?? "")) ?? true;
}

type Reader = (name: string) => Promise<string | null>;

const readerOf =
  (copy: string): Reader =>
  (name) =>
    textAt(path.join(copy, name));

/** Reads what a new copy of a work tree will have. */
const readerOfNewCopy =
  (top: string): Reader =>
  (name) =>
    tryGit(top, ["cat-file", "blob", `HEAD:${name}`]);

/** None if the file is missing or invalid, since they can't run then. */
async function checksIn(folder: string, read: Reader): Promise<string[]> {
  const exam = async (name: string) => Buffer.from((await read(`.corvane/${name}`)) ?? "");
  const checks = await loadVerifyConfig(folder, exam).catch(() => []);
  return checks.map(({ command: [program, ...args], env }) =>
    [...Object.entries(env ?? {}).map((each) => each.join("=")), program, ...args].join(" "),
  );
}

async function collect(copy: string, repository: string, read: Reader): Promise<SettingsFiles> {
  const above = selfAndAncestors(path.dirname(copy)).map((each) => path.join(each, TOOL_SERVERS));
  const files = new Map<string, string>();
  const add = async (name: string, reading: Promise<string | null>) => {
    // Git may write other line ends into a copy.
    const text = (await reading)?.replaceAll("\r\n", "\n");
    if (text !== undefined) files.set(name, text);
  };
  for (const name of [...SETTINGS, TOOL_SERVERS]) await add(name, read(name));
  for (const file of above) await add(file, textAt(file));
  const local = path.join(repository, LOCAL_SETTINGS);
  await add(local, textAt(local));
  if (files.get(local) === files.get(LOCAL_SETTINGS)) files.delete(local);
  return files;
}

async function textAt(file: string): Promise<string | null> {
  try {
    return (await readRegularFileUpTo(file, MAX_BYTES)).toString();
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

type Effects = Pick<RepositorySettings, "starts" | "sets">;

function effectsOf(files: SettingsFiles): Effects {
  const effects: Effects = { starts: [], sets: [] };
  for (const [name, text] of files) {
    const content = parseJson(text);
    if (!isJsonObject(content)) effects.sets.push(`${name}: not valid JSON`);
    for (const [setting, value] of Object.entries(membersOf(content))) {
      if (value !== undefined) addEffects(effects, setting, value);
    }
  }
  // A command is shown whole: in the place of a secret, it could hide what it starts.
  return { ...effects, sets: withoutSecrets(effects.sets) };
}

/** Settings with such names hold a command. */
const COMMAND_SETTING = /(?:Helper|Refresh|Export)$/;

function addEffects({ starts, sets }: Effects, setting: string, value: JsonValue): void {
  const members = Object.entries(membersOf(value));
  const command = commandOf(value);
  if (setting === "hooks") {
    for (const [event, matchers] of members) {
      const hooks = objectsIn(matchers).flatMap((matcher) => objectsIn(matcher.hooks));
      starts.push(...hooks.map((hook) => `${event}: ${commandOf(hook) ?? JSON.stringify(hook)}`));
    }
  } else if (setting === "mcpServers") {
    for (const [server, about] of members) {
      starts.push(`${server}: ${commandOf(about) ?? JSON.stringify(about)}`);
    }
  } else if (setting === "env") {
    sets.push(...members.map(([name, text]) => `${name}=${text}`));
  } else if (command !== undefined || COMMAND_SETTING.test(setting)) {
    starts.push(`${setting}: ${command ?? value}`);
  } else {
    sets.push(`${setting}: ${JSON.stringify(value)}`);
  }
}

/** With all that decides what it does. Only its variables and headers may hold secrets. */
function commandOf(value: JsonValue | undefined): string | undefined {
  const { type, timeout, command, url, args, env, ...more }: JsonObject = membersOf(value);
  if (more.headers !== undefined) more.headers = withoutSecrets(more.headers);
  const program = textOrAbsent(command) ?? textOrAbsent(url);
  if (program === undefined) return undefined;
  const variables = Object.entries(withoutSecrets(membersOf(env)));
  return [
    ...variables.map(([name, text]) => `${name}=${text}`),
    ...[program, ...textsIn(args)],
    ...(Object.keys(more).length > 0 ? [JSON.stringify(more)] : []),
  ].join(" ");
}
