import type { AgentProfile } from "../../common/agents/agents.js";

/** How agents get to work: Ostrand runs them, or the operator gives them their instructions. */

export function nonHumanAgents(agents: readonly AgentProfile[]): AgentProfile[] {
  return agents.filter(({ kind }) => kind !== "human");
}

export function agentRunModeLabel({ hasManagedRun }: Pick<AgentProfile, "hasManagedRun">): string {
  return hasManagedRun ? "Supervised run" : "Handoff only";
}

/** For an agent that Ostrand can't run itself. Without a copy, it works wherever it is opened. */
export function handoffInstructionsText(inboxPath: string, workspace: string | null): string {
  const place = workspace ? `Work in the isolated workspace at ${workspace}. ` : "";
  return `${place}Read and follow the exact task handoff at ${inboxPath}. Return through the instructions in that handoff. Do not treat process exit as approval.`;
}
