import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";

interface DispatchedPacket {
  taskId: string;
  packetPath: string;
}

interface DispatchedPackets {
  byDispatch: ReadonlyMap<string, DispatchedPacket>;
  /** The packet of each task's newest dispatch. */
  byTask: ReadonlyMap<string, DispatchedPacket>;
}

/** The packet that belongs to each dispatch. `records` are the validated ones, oldest first. */
export const dispatchedPacketsOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): DispatchedPackets => {
    const byDispatch = new Map<string, DispatchedPacket>();
    const byTask = new Map<string, DispatchedPacket>();
    for (const { type, id, taskId, packetPath } of records) {
      if (type !== "dispatch" || typeof taskId !== "string" || typeof packetPath !== "string") {
        continue;
      }
      const packet = { taskId, packetPath };
      byTask.set(taskId, packet);
      if (typeof id === "string") byDispatch.set(id, packet);
    }
    return { byDispatch, byTask };
  },
);
