import { safeAgentSlug } from "../../../common/board/lanes.js";
import { type ActClaims, isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";

type Return = ActClaims & {
  type?: unknown;
  agent?: unknown;
  state?: unknown;
  assignmentStatus?: unknown;
};

/**
 * The agent whose lane a record returns, as a slug; undefined for any other record. The trace of an act
 * is no return, and one that is withheld changes nothing until the operator decides.
 */
export function returningAgent(record: Return): string | undefined {
  const { type, agent, state, assignmentStatus } = record;
  if (type !== "agent_signal" || typeof agent !== "string") return undefined;
  if (state === NEEDS_OPERATOR || assignmentStatus !== undefined) return undefined;
  return isConsoleAct(record) ? undefined : safeAgentSlug(agent);
}
