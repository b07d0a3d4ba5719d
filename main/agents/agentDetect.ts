import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import { findAgentProgram } from "./agentProcess.js";

/** The supported agent programs on this machine. None of them is started. */
export function detectInstalledAgents(): KnownAgent[] {
  // Each agent's program has the same name as its id.
  return KNOWN_AGENTS.filter((agent) => findAgentProgram(agent) !== null);
}
