import type { CreateTaskResult } from "../../../common/packet/newTask.js";

/** Adds one packet to the board's queue, under a number that the board has never used. */
export async function createTaskPacket(_request: unknown): Promise<CreateTaskResult> {
  throw new Error("Not built yet.");
}
