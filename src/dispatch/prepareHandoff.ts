/*
 * Dispatches a task in execute mode and turns the result into a handoff, which is returned only
 * after its paths are checked. A warning or remedy from the dispatch is passed along with it.
 */
import type { DispatchResult } from "../../common/board/dispatch.js";
import type { PacketRecord } from "../board/packetRecord.js";
import type { StartPermit } from "./mayStart.js";
import { type Handoff, handoffOf } from "./runAgent.js";
import { dispatchPacket } from "./screenedDispatch.js";

/** Sends a task to an agent that will be run, or opened by the operator, in a second step. */
export async function prepareHandoff(
  permit: StartPermit<"handOver">,
  { id: taskId, filePath, fileHash }: PacketRecord,
  dispatch = dispatchPacket,
): Promise<Handoff & Pick<DispatchResult, "warning" | "remedy">> {
  const result = await dispatch(permit, {
    taskId,
    filePath,
    mode: "execute",
    ...(fileHash !== null && { expectedHash: fileHash }),
  });
  const handoff = handoffOf(taskId, result);
  // A workspace is demanded only if the permit has canRun. Otherwise a null one passes, since the
  // operator opens the agent himself.
  if (!handoff.handoffPath || !handoff.packetPath || (permit.canRun && !handoff.workspace)) {
    throw new Error(
      "Dispatch did not confirm both an exact handoff and an isolated workspace. The agent was not started.",
    );
  }
  const { warning, remedy } = result;
  return {
    ...handoff,
    ...(warning !== undefined && { warning }),
    ...(remedy !== undefined && { remedy }),
  };
}
