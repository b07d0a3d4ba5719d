import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { type ActClaims, isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import type { RecordLine } from "../../../common/board/records.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";

type Return = ActClaims & {
  type?: RecordLine["type"];
  agent?: unknown;
  state?: unknown;
  assignmentStatus?: unknown;
};

/**
 * For all records in their order: the slugs of the agents whose return a record may hold, empty for
 * any other record. Whatever an agent returns, its work may have changed, so this is what makes
 * earlier checks outdated. In a packet, the agent may give itself any name or none. The dispatch
 * that it names then tells its lane, or else every agent that was sent the task may have written it.
 */
export function authorsOfReturns(): (record: BoardEventRecord) => readonly string[] {
  const dispatched = new Map<string, string>();
  const sentTo = new Map<unknown, string[]>();
  return (record) => {
    const { type, taskId, id, dispatchId, agentAttribution = "declared" } = record;
    if (type === "dispatch") {
      const agent = dispatchedAgent(record);
      dispatched.set(`${taskId} ${id}`, agent);
      const others = sentTo.get(taskId)?.filter((other) => other !== agent) ?? [];
      sentTo.set(taskId, [...others, agent]);
    }
    const author = authorOfReturn(record);
    if (author === undefined) return [];
    if (agentAttribution !== "declared") return [author];
    const named = dispatched.get(`${taskId} ${dispatchId}`);
    if (named !== undefined) return [named];
    const agents = sentTo.get(taskId) ?? [];
    const isNamed = Boolean(record.declaredAgent) || agents.includes(author);
    return isNamed || agents.length === 0 ? [author] : agents;
  };
}

/** By the name alone. Traces of an action aren't returns. */
function authorOfReturn(record: Return): string | undefined {
  const { type, agent } = record;
  if (type !== "agent_signal" || typeof agent !== "string") return undefined;
  return isConsoleAct(record) ? undefined : safeAgentSlug(agent);
}

/**
 * The slug of the agent whose return counts as the answer to an assignment. A withheld return ends no
 * accept and moves no packet until the operator decides.
 */
export function returningAgent(record: Return): string | undefined {
  const { state, assignmentStatus } = record;
  const isWithheld = state === NEEDS_OPERATOR || assignmentStatus !== undefined;
  return isWithheld ? undefined : authorOfReturn(record);
}
