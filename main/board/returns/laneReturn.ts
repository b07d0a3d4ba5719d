import { safeAgentSlug } from "../../../common/board/lanes.js";
import { type ActClaims, isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import type { RecordLine } from "../../../common/board/records.js";

type Return = ActClaims & {
  type?: RecordLine["type"];
  agent?: unknown;
  state?: unknown;
  assignmentStatus?: unknown;
};

/**
 * The slug of the agent whose work a record returns, or undefined for any other record. Traces of
 * an action aren't returns, and a withheld return has no effect until the operator decides.
 */
export function returningAgent(record: Return): string | undefined {
  const { type, agent, state, assignmentStatus } = record;
  if (type !== "agent_signal" || typeof agent !== "string") return undefined;
  if (state === NEEDS_OPERATOR || assignmentStatus !== undefined) return undefined;
  return isConsoleAct(record) ? undefined : safeAgentSlug(agent);
}
