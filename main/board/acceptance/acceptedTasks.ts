import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import type { AcceptedTask } from "../../../common/board/opsSnapshot.js";
import { membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { isPassingVerify, workspaceKey } from "../../../common/verify/verifyPass.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { answersAssignment, authorsOfReturns } from "../returns/laneReturn.js";

/** The accepted work of one task. */
interface TakenWork extends AcceptedTask {
  /**
   * Slugs of the agents whose next return counts as new work. What other agents write on the task
   * is only a note.
   */
  awaited: Set<string>;
  /** An agent has received the task again since then, so a failed check is about new work. */
  isSentAgain?: true;
  /** The copy that holds the accepted work, and its commit when it was last checked. */
  copy: string | undefined;
  commit: string | undefined;
}

/**
 * The tasks whose work the operator accepted, by id. This comes from the validated record, because
 * every agent can write to a packet.
 */
export const acceptedTasksOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<string, AcceptedTask> => {
    const taken = new Map<string, TakenWork>();
    /** The slugs of all agents that had each task. */
    const sentTo = new Map<string, Set<string>>();
    /** The copy of each lane, and the commit on which each copy was last checked. */
    const copies = new Map<string, string>();
    const checked = new Map<string, string | undefined>();
    const authorsOf = authorsOfReturns();
    records.forEach((record, index) => {
      const { taskId } = record;
      const authors = authorsOf(record);
      if (typeof taskId !== "string") return;
      const work = taken.get(taskId);
      const take = (agent?: string, byChecks?: true) => {
        const awaited = new Set(agent === undefined ? sentTo.get(taskId) : [safeAgentSlug(agent)]);
        const copy = copies.get(laneControlId(taskId, agent ?? ""));
        const commit = copy && checked.get(copy);
        taken.set(taskId, {
          ...{ taskId, chainPosition: index + 1, agent, byChecks },
          ...{ awaited, copy, commit },
        });
      };
      switch (record.type) {
        case "accept":
        case "accept_override":
          take(textOrAbsent(record.agent));
          break;
        case "promotion": {
          const agent = textOrEmpty(record.agent);
          const isTaken = work && !work.byChecks;
          if (!isTaken) take(agent);
          const landed = taken.get(taskId);
          if (landed && !isTaken) landed.byMerge = true;
          landed?.awaited.delete(safeAgentSlug(agent));
          if (landed && isWorkOf(landed, agent)) landed.isMerged = true;
          break;
        }
        case "verify": {
          const copy = workspaceKey(textOrEmpty(record.workspace));
          const commit = textOrAbsent(record.workspaceHead);
          checked.set(copy, commit);
          if (!isPassingVerify(record)) {
            const isNewCommit = work?.commit && work.copy === copy && work.commit !== commit;
            const isNewWork = work?.isSentAgain || (isNewCommit && !work.isMerged);
            if (work?.byChecks || isNewWork) taken.delete(taskId);
          } else if (!record.acceptLeavesRecord && (!work || work.byChecks)) take(undefined, true);
          break;
        }
        case "operator_lane_command":
          // The operator gave the accepted work to another agent.
          if (work && record.toAgent && isWorkOf(work, record.fromAgent)) taken.delete(taskId);
          break;
        case "request_changes":
          if (!work || !isAboutOther(work, record.agent, sentTo.get(taskId))) taken.delete(taskId);
          break;
        case "dispatch": {
          const agent = dispatchedAgent(record);
          const copy = textOrAbsent(membersOf(record.pin).sandboxWorkspace);
          if (copy) copies.set(laneControlId(taskId, agent), workspaceKey(copy));
          sentTo.set(taskId, (sentTo.get(taskId) ?? new Set()).add(agent));
          if (record.startedFrom !== undefined) taken.delete(taskId);
          else if (work && record.mode !== "review") {
            work.awaited.add(agent);
            work.isSentAgain = true;
          }
          break;
        }
        case "agent_signal":
          if (answersAssignment(record) && authors.some((author) => work?.awaited.has(author))) {
            taken.delete(taskId);
          }
          break;
      }
    });
    return new Map(
      Array.from(taken, ([taskId, { awaited, isSentAgain, copy, commit, ...task }]) => [
        taskId,
        task,
      ]),
    );
  },
);

/** Another agent's work can be sent back while the accept stands. */
function isAboutOther(
  work: AcceptedTask,
  asked: unknown,
  sentTo: ReadonlySet<string> | undefined,
): boolean {
  const agent = textOrAbsent(asked);
  // An agent that was never sent the task may be the accepted one under a new id.
  if (agent === undefined || !sentTo?.has(safeAgentSlug(agent))) return false;
  return work.agent !== undefined && !isWorkOf(work, agent);
}

function isWorkOf({ agent }: AcceptedTask, other: unknown): boolean {
  const slug = safeAgentSlug(textOrEmpty(other));
  return agent !== undefined && safeAgentSlug(agent) === slug;
}
