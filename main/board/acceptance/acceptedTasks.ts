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

/** The work that the operator took of one task. */
interface TakenWork extends AcceptedTask {
  /** The agents, as slugs, whose next return is new work. What others say of the task is a note. */
  awaited: Set<string>;
}

/**
 * The tasks whose work the operator has taken, by id. Every agent can write a packet, so only the
 * validated record says so.
 */
export const acceptedTasksOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<string, AcceptedTask> => {
    const taken = new Map<string, TakenWork>();
    /** The agents that had each task, as slugs. */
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
          if (work && !work.byChecks) break;
          if (!isPassingVerify(record)) taken.delete(taskId);
          else if (!record.acceptLeavesRecord) take(undefined, true);
          break;
        case "request_changes":
          taken.delete(taskId);
          break;
        case "dispatch": {
          const agent = dispatchedAgent(record);
          sentTo.set(taskId, (sentTo.get(taskId) ?? new Set()).add(agent));
          if (record.startedFrom !== undefined) taken.delete(taskId);
          else if (record.mode !== "review") work?.awaited.add(agent);
          break;
        }
        case "agent_signal":
          if (work?.awaited.has(returningAgent(record) ?? "")) taken.delete(taskId);
          break;
      }
    });
    return new Map(Array.from(taken, ([taskId, { awaited, ...task }]) => [taskId, task]));
  },
);

/**
 * How to read a packet so that its State counts: one that claims an accept which isn't on the record
 * is a return that nobody has looked at. While the record can't be trusted, the packet's word stands.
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
