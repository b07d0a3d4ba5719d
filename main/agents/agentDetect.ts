import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import { findCommandProgram } from "../platform/commandLaunch.js";

/** The supported agent programs on this machine. None of them is started. */
export function detectInstalledAgents(): KnownAgent[] {
  return KNOWN_AGENTS.filter(
    // Each agent's program has the same name as its id.
    (agent) => findCommandProgram(agent) !== null || (agent === "claude" && claudeLocalBinExists()),
  );
}

/**
 * The program's own installer puts it there, often without adding the folder to the search path.
 */
function claudeLocalBinExists(): boolean {
  try {
    const folder = path.join(homedir(), ".local", "bin");
    return ["claude.exe", "claude"].some((name) => existsSync(path.join(folder, name)));
  } catch {
    return false;
  }
}
