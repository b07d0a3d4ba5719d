import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import { findCommandProgram } from "../platform/commandLaunch.js";

/** The agent programs of this machine that the console can drive. None is run. */
export function detectInstalledAgents(): KnownAgent[] {
  return KNOWN_AGENTS.filter(
    // Each agent's program has its id for a name.
    (agent) => findCommandProgram(agent) !== null || (agent === "claude" && claudeLocalBinExists()),
  );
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
