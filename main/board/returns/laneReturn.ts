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
 * The slug of the agent whose return a record holds, or undefined for any other record. Traces of an
 * action aren't returns. Whatever the agent returns, its work may have changed, so this is what makes
 * earlier checks outdated.
 */
export function authorOfReturn(record: Return): string | undefined {
  const { type, agent } = record;
  if (type !== "agent_signal" || typeof agent !== "string") return undefined;
  return isConsoleAct(record) ? undefined : safeAgentSlug(agent);
}

/**
 * The same for returns that count as the answer to an assignment. A withheld return ends no accept
 * and moves no packet until the operator decides.
 */
export function returningAgent(record: Return): string | undefined {
  const { state, assignmentStatus } = record;
  const isWithheld = state === NEEDS_OPERATOR || assignmentStatus !== undefined;
  return isWithheld ? undefined : authorOfReturn(record);
}
