import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import type { KnownAgent } from "../../common/agents/agentPrograms.js";

/** Where the settings usually lie in the home folder, and the variable that names another folder. */
const FOLDERS: Record<KnownAgent, { usual: string; variable?: string }> = {
  claude: { usual: ".claude", variable: "CLAUDE_CONFIG_DIR" },
  codex: { usual: ".codex", variable: "CODEX_HOME" },
  cursor: { usual: ".cursor" },
  kimi: { usual: ".kimi-code", variable: "KIMI_CODE_HOME" },
};

/**
 * The folder in which an agent program keeps its settings. It can be relative: then the program
 * looks in a different folder for each project, and nothing can be set up there.
 */
export function settingsFolderOf(
  agent: KnownAgent,
  home = homedir(),
  environment = process.env,
): string {
  return movedFolder(agent, environment) ?? path.join(home, FOLDERS[agent].usual);
}

function movedFolder(agent: KnownAgent, environment: NodeJS.ProcessEnv): string | undefined {
  const { variable } = FOLDERS[agent];
  return (variable && environment[variable]?.trim()) || undefined;
}

/** The file in which Claude Code keeps its account and its tool servers. */
export function claudeStateFile(home = homedir(), environment = process.env): string {
  const moved = movedFolder("claude", environment);
  // Claude Code goes on using a file of this older name.
  const older = path.join(settingsFolderOf("claude", home, environment), ".config.json");
  return existsSync(older) ? older : path.join(moved ?? home, ".claude.json");
}
