import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { AcceptedTask } from "../../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import {
  currentStateFromMarkdown,
  replaceOrInsertState,
} from "../../../common/board/packet/packet.js";
import { NEEDS_OPERATOR } from "../../../common/board/packet/returns.js";
import { acceptedStates, UNPROVEN_ACCEPT_STATE } from "../../../common/board/packet/states.js";
import { isPassingVerify } from "../../../common/verify/verifyPass.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";

/**
 * The tasks whose work the operator has taken, by id. Every agent can write a packet, so only the
 * validated record says so.
 */
export const acceptedTasksOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<string, AcceptedTask> => {
    const accepted = new Map<string, AcceptedTask>();
    records.forEach((record, index) => {
      const { taskId } = record;
      if (typeof taskId !== "string") return;
      const known = accepted.get(taskId);
      const entry = { taskId, chainPosition: index + 1 };
      switch (record.type) {
        case "accept":
        case "accept_override": {
          const { agent } = record;
          accepted.set(taskId, typeof agent === "string" ? { ...entry, agent } : entry);
          break;
        }
        case "promotion":
          if (!known || known.byChecks) accepted.set(taskId, entry);
          break;
        case "verify":
          if (known && !known.byChecks) break;
          if (!isPassingVerify(record)) accepted.delete(taskId);
          else if (!record.acceptLeavesRecord) accepted.set(taskId, { ...entry, byChecks: true });
          break;
        default:
          if (reopensTask(record)) accepted.delete(taskId);
      }
    });
    return accepted;
  },
);

/** Work that was accepted is open again: it was sent back, or its agent returned something newer. */
export function reopensTask(record: BoardEventRecord): boolean {
  if (record.type === "request_changes") return true;
  // A return that is withheld moves nothing.
  const isReturn = record.type === "agent_signal" && record.state !== NEEDS_OPERATOR;
  return isReturn && !isConsoleAct(record);
}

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
