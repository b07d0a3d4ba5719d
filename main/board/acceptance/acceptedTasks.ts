import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { AcceptedTask } from "../../../common/board/opsSnapshot.js";
import {
  currentStateFromMarkdown,
  replaceOrInsertState,
} from "../../../common/board/packet/packet.js";
import { acceptedStates, UNPROVEN_ACCEPT_STATE } from "../../../common/board/packet/states.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { isPassingVerify } from "../../../common/verify/verifyPass.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { returningAgent } from "../returns/laneReturn.js";

/** The accepted work of one task. */
interface TakenWork extends AcceptedTask {
  /**
   * Slugs of the agents whose next return counts as new work. What other agents write on the task
   * is only a note.
   */
  awaited: Set<string>;
  /** An agent has received the task again since then, so a failed check is about new work. */
  isSentAgain?: true;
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
    records.forEach((record, index) => {
      const { taskId } = record;
      if (typeof taskId !== "string") return;
      const work = taken.get(taskId);
      const take = (agent?: string, byChecks?: true) => {
        const awaited = new Set(agent === undefined ? sentTo.get(taskId) : [safeAgentSlug(agent)]);
        taken.set(taskId, { taskId, chainPosition: index + 1, agent, byChecks, awaited });
      };
      switch (record.type) {
        case "accept":
        case "accept_override":
          take(textOrAbsent(record.agent));
          break;
        case "promotion": {
          const agent = textOrAbsent(record.agent) ?? "";
          if (!work || work.byChecks) take(agent);
          taken.get(taskId)?.awaited.delete(safeAgentSlug(agent));
          break;
        }
        case "verify":
          if (!isPassingVerify(record)) {
            if (work?.byChecks || work?.isSentAgain) taken.delete(taskId);
          } else if (!record.acceptLeavesRecord && (!work || work.byChecks)) take(undefined, true);
          break;
        case "request_changes":
          taken.delete(taskId);
          break;
        case "dispatch": {
          const agent = dispatchedAgent(record);
          sentTo.set(taskId, (sentTo.get(taskId) ?? new Set()).add(agent));
          if (record.startedFrom !== undefined) taken.delete(taskId);
          else if (work && record.mode !== "review") {
            work.awaited.add(agent);
            work.isSentAgain = true;
          }
          break;
        }
        case "agent_signal":
          if (work?.awaited.has(returningAgent(record) ?? "")) taken.delete(taskId);
          break;
      }
    });
    return new Map(
      Array.from(taken, ([taskId, { awaited, isSentAgain, ...task }]) => [taskId, task]),
    );
  },
);

/**
 * Returns a function that corrects a packet's State: a packet that claims an acceptance which isn't
 * on the record is read as an unreviewed return. While the record can't be trusted, the packet is
 * read as written.
 */
export async function packetAsRecorded(
  packet: string,
  taskId: string,
  walk: () => Promise<AnchoredEventChainWalk>,
): Promise<(text: string) => string> {
  const asWritten = (text: string) => text;
  if (!claimsAccept(packet)) return asWritten;
  const record = await walk().catch(() => undefined);
  if (!record?.valid || !record.anchorValid) return asWritten;
  if (acceptedTasksOf(record.chained).has(taskId)) return asWritten;
  return (text) => (claimsAccept(text) ? replaceOrInsertState(text, UNPROVEN_ACCEPT_STATE) : text);
}

function claimsAccept(packet: string): boolean {
  return acceptedStates.has(currentStateFromMarkdown(packet));
}
