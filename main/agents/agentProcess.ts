import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import {
  type ProgramCommand,
  processOfCommand,
  withoutFolderSearch,
} from "../platform/commandLaunch.js";
import { claudeStateFile } from "./settingsFolders.js";

/** How to start an agent's program, with the environment that it should get. */
export function processOfAgent({ program, args }: ProgramCommand) {
  const isClaude = program === "claude";
  return {
    ...processOfCommand({ program: isClaude ? resolveClaudeCmd() : program, args }),
    environment: withoutFolderSearch(isClaude ? claudeChildEnv() : process.env),
  };
}

/** The program's own installer uses a folder that often isn't on the search path. */
export function resolveClaudeCmd(
  home = homedir(),
  exists: (file: string) => boolean = existsSync,
): string {
  const name = process.platform === "win32" ? "claude.exe" : "claude";
  const installed = path.join(home, ".local", "bin", name);
  return exists(installed) ? installed : "claude";
}

/**
 * The environment for Claude Code. If an account is signed in, an API key in the environment is
 * removed: it would be used and charged in place of the account.
 */
export function claudeChildEnv(
  read: (file: string) => string = (file) => readFileSync(file, "utf8"),
  baseEnv = process.env,
): NodeJS.ProcessEnv {
  const { ANTHROPIC_API_KEY: key, ...withoutKey } = baseEnv;
  if (!key) return baseEnv;
  try {
    const settings = parseJson(read(claudeStateFile()));
    return isJsonObject(settings) && isJsonObject(settings.oauthAccount) ? withoutKey : baseEnv;
  } catch {
    return baseEnv;
  }
}
