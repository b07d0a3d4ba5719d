import type {
  DispatchCanon,
  DispatchRequest,
  DispatchResult,
} from "../../common/board/dispatch.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { recordCanonSnapshot } from "../board/wendrelClient.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { dispatchCanonFor } from "./dispatchCanon.js";
import { launchNote } from "./launchWords.js";
import type { StartPermit } from "./mayStart.js";

export interface TaskDispatch
  extends Pick<
    DispatchRequest,
    "taskId" | "filePath" | "mode" | "expectedHash" | "revision" | "wendrelBundle"
  > {
  /**
   * The packet was just made from the project, so it already contains everything that the operator
   * wrote.
   */
  isNewPacket?: boolean;
}

/**
 * Sends a task to an agent. All dispatches from the page use this function, so that each includes
 * the operator's decisions and notes on the task's project.
 */
export async function dispatchTask(
  bridge: Pick<TavrinBridge, "dispatchPacket">,
  { boardFolderPath, agentId, agentName, project, place }: StartPermit<"handOver">,
  { isNewPacket = false, ...request }: TaskDispatch,
): Promise<DispatchResult> {
  const canon = project && (await canonOf(project, request.taskId));
  return await bridge.dispatchPacket({
    ...request,
    ...place,
    boardFolderPath,
    agent: agentName,
    ...(agentId !== undefined && { agentId }),
    ...(project && { note: launchNote(project, !isNewPacket) }),
    ...(canon && { continuityCanon: canon }),
  });
}

/** If this fails, the task is sent without the decisions. */
async function canonOf(project: ProjectRecord, taskId: string): Promise<DispatchCanon | undefined> {
  try {
    const canon = dispatchCanonFor(project);
    if (!canon) return undefined;
    const snapshot = await recordCanonSnapshot({
      projectId: project.id,
      canonText: canon.lines.join("\n"),
      metadata: { task_id: taskId },
    });
    if (!snapshot) return canon;
    const { recordId: snapshotRecordId, verifyUrl: snapshotVerifyUrl } = snapshot;
    return { ...canon, snapshotRecordId, ...(snapshotVerifyUrl && { snapshotVerifyUrl }) };
  } catch (error) {
    console.warn(`[continuity-canon] serialize failed for ${project.id}: ${errorMessageOf(error)}`);
    return undefined;
  }
}
