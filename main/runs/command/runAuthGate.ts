import { agentPrograms, type ManagedRunAgent } from "../../../common/agents/agentPrograms.js";
import type { AgentEntry } from "../../../common/agents/agents.js";
import { probeSignIn } from "../../agents/agentAuthProbe.js";
import { findAgentRegistryEntry } from "../../agents/agentRegistry.js";
import { headlessKindOf } from "./headlessCommand.js";

/**
 * Refuses to run a program that is certainly signed out, because it would only print an error and
 * end. If the sign-in can't be determined, the run is allowed.
 */
export async function assertAgentSignedInForRun(
  boardFolderPath: string,
  agent: string,
  projectDir: string | null,
  probe = probeSignIn,
): Promise<void> {
  const entry = await findAgentRegistryEntry(boardFolderPath, agent);
  const program = gatedCliForRun(agent, entry);
  if (!program) return;
  const { state } = await probe(program, { projectDir, patient: true });
  if (state === "needs_login") {
    throw new Error(needsLoginRunMessage(program));
  }
}

/** Null when the board declares its own command, whose sign-in isn't known. */
function gatedCliForRun(
  agent: string,
  entry: Pick<AgentEntry, "kind" | "headlessExec"> | null,
): ManagedRunAgent | null {
  return entry?.headlessExec ? null : headlessKindOf(agent, entry);
}

function needsLoginRunMessage(program: ManagedRunAgent): string {
  const { label, signIn } = agentPrograms[program];
  return `${label} isn't signed in on this machine, so Ostrand didn't start the run and nothing was spent. To sign in, ${signIn.steps}. Then run it again.`;
}
