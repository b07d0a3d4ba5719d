import type { AgentEntry, AgentProfile } from "../../common/agents/agents.js";
import {
  type HeadlessExecDecl,
  normalizeHeadlessExecDecl,
} from "../../common/agents/headlessExec.js";
import { parseJson } from "../../common/lib/json.js";

export const MAX_AGENT_NAME_CHARS = 80;
export const ADD_AGENT = "Add your agent";

/** `handoff`: the agent works in its own app. `cli`: Ostrand starts it with a command. */
export type AgentConnection = "handoff" | "cli";

interface CustomAgent {
  id: string;
  name: string;
  role: string;
  modelVendors: readonly string[];
  connection: AgentConnection;
  executable: string;
  /** A JSON array as typed. */
  argumentsText: string;
}

/**
 * Turns the form into the agent's entry on the board. Throws an error that tells the operator what
 * is wrong.
 */
export function buildCustomAgentEntry(
  agent: CustomAgent,
  configured: readonly Pick<AgentProfile, "name">[],
): Partial<AgentEntry> {
  const name = agent.name.trim();
  if (name === "" || name.length > MAX_AGENT_NAME_CHARS) {
    throw new Error(`Use an agent name between 1 and ${MAX_AGENT_NAME_CHARS} characters.`);
  }
  const key = name.toLowerCase();
  if (configured.some((other) => other.name.trim().toLowerCase() === key)) {
    throw new Error("That agent name is already configured. Choose a distinct name.");
  }
  const isRun = agent.connection === "cli";
  return {
    id: agent.id,
    name,
    kind: "custom",
    role: agent.role,
    description: "Builder-configured agent",
    capabilities: [],
    launchHint: isRun
      ? "Run through the supervised workspace."
      : "Open your agent and give it the prepared handoff.",
    bridgeCapability: "manual",
    ...(isRun && { headlessExec: commandOf(agent) }),
    ...(agent.modelVendors.length > 0 && { modelVendors: [...agent.modelVendors] }),
  };
}

/**
 * The main process would silently drop an invalid command. This tells the operator which rule it
 * breaks.
 */
function commandOf({
  executable,
  argumentsText,
}: Pick<CustomAgent, "executable" | "argumentsText">): HeadlessExecDecl {
  const args = parseJson(argumentsText);
  if (args === undefined) throw new Error("Arguments must be a JSON array of strings.");
  const command = normalizeHeadlessExecDecl({ cmd: executable.trim(), args });
  if (!command) {
    throw new Error(
      "Use a bare agent executable and separate arguments. Shells, scripts and shell operators are not supported.",
    );
  }
  if (!command.args.some((argument) => argument === "{prompt}" || argument === "{handoffPath}")) {
    throw new Error(
      "Include {prompt} or {handoffPath} as a whole argument so the agent receives its task.",
    );
  }
  return command;
}
