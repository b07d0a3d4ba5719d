import { agentPrograms, KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";

/**
 * The agent programs that the console can find on a machine, in the order in which they are
 * offered.
 */
export const knownAgentList: readonly { id: KnownAgent; label: string }[] = KNOWN_AGENTS.map(
  (id) => ({ id, label: agentPrograms[id].label }),
);

export const autoFoundSentence = `${joinWithAnd(knownAgentList.map(({ label }) => label))} are found automatically`;
