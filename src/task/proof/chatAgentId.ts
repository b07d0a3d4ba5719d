import { agentPrograms, programOfSlug } from "../../../common/agents/agentPrograms.js";

/** The id of the built-in agent that a label names. */
export function chatAgentId(label: string): string | undefined {
  const slug = label.toLowerCase().replaceAll(" ", "-");
  const program = programOfSlug(slug);
  return program && agentPrograms[program].builtIn ? slug : undefined;
}
