import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents.js";
import { runProgram } from "../platform/processes.js";
import { windowsSystemProgram } from "../platform/processFacts.js";

/** The agent programs of this machine that the console can drive. Never fails. */
export async function detectInstalledAgents(
  platform: NodeJS.Platform = process.platform,
): Promise<KnownAgent[]> {
  const found = await Promise.all(
    KNOWN_AGENTS.map(
      async (agent) =>
        (await onPath(agent, platform)) || (agent === "claude" && claudeLocalBinExists()),
    ),
  );
  return KNOWN_AGENTS.filter((_, index) => found[index]);
}

/** Each agent's program has its id for a name. */
async function onPath(name: KnownAgent, platform: NodeJS.Platform): Promise<boolean> {
  const lookup = platform === "win32" ? windowsSystemProgram("where.exe") : "which";
  const { end } = await runProgram(lookup, [name], { timeLimitMs: 3000 });
  return end.kind === "exited" && end.code === 0;
}

/** Where its own installer puts it, often without an entry on the search path. */
function claudeLocalBinExists(): boolean {
  try {
    const folder = path.join(homedir(), ".local", "bin");
    return ["claude.exe", "claude"].some((name) => existsSync(path.join(folder, name)));
  } catch {
    return false;
  }
}
