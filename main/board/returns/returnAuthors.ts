import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { type ActClaims, isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import type { RecordLine } from "../../../common/board/recordTypes.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";

type Return = ActClaims & {
  type?: RecordLine["type"];
  agent?: unknown;
  state?: unknown;
  assignmentStatus?: unknown;
};

/**
 * For all records in their order: the slugs of the agents whose return a record may hold, empty for
 * any other record. In a packet, the agent may give itself any name or none. The dispatch that it
 * names then tells its lane, or else every agent that was sent the task may have written it.
 */
export function authorsOfReturns(): (record: BoardEventRecord) => readonly string[] {
  const dispatched = new Map<string, string>();
  /** For each task, the agents that were sent it, by their ids and by their names. */
  const sentTo = new Map<unknown, Map<string, string>>();
  return (record) => {
    const { type, taskId, id, dispatchId, agentAttribution = "declared" } = record;
    const agents = sentTo.get(taskId) ?? new Map<string, string>();
    if (type === "dispatch") {
      const agent = dispatchedAgent(record);
      dispatched.set(`${taskId} ${id}`, agent);
      const name = safeAgentSlug(textOrAbsent(record.agent) ?? agent);
      sentTo.set(taskId, agents.set(name, agents.get(name) ?? agent).set(agent, agent));
    }
    const author = authorOfReturn(record);
    if (author === undefined) return [];
    if (agentAttribution !== "declared") return [author];
    const known = dispatched.get(`${taskId} ${dispatchId}`) ?? agents.get(author);
    if (known !== undefined) return [known];
    return record.declaredAgent || agents.size === 0 ? [author] : [...new Set(agents.values())];
  };
}

/** By the name alone. Traces of an action aren't returns. */
function authorOfReturn(record: Return): string | undefined {
  const { type, agent } = record;
  if (type !== "agent_signal" || typeof agent !== "string") return undefined;
  return isConsoleAct(record) ? undefined : safeAgentSlug(agent);
}

/**
 * Whether a return counts as the answer to an assignment. A withheld one ends no accept and moves no
 * packet until the operator decides. It makes earlier checks outdated all the same, because the
 * agent's work may have changed.
 */
export function answersAssignment(record: Return): boolean {
  const { state, assignmentStatus } = record;
  const isWithheld = state === NEEDS_OPERATOR || assignmentStatus !== undefined;
  return !isWithheld && authorOfReturn(record) !== undefined;
}
