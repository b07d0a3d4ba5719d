import type {
  DispatchCanon,
  DispatchRequest,
  DispatchResult,
} from "../../../common/board/dispatch.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { recordCanonSnapshot } from "../../board/wendrelClient.js";
import { readDefaultRepoPath } from "../../settings/workSettings.js";
import { dispatchCanonFor } from "../canon/dispatchCanon.js";
import { projectOfTask } from "../crew/projectTasks.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { launchNote } from "./launchWords.js";
import { type WorkPlace, workPlaceOf } from "./workPlace.js";

export type DispatchBridge = Pick<
  TavrinBridge,
  "readOpsSnapshot" | "inspectRepository" | "dispatchPacket"
>;

export interface TaskDispatch
  extends Omit<DispatchRequest, "note" | "continuityCanon" | "sandboxRepoPath" | "workFolder"> {
  /** On whose behalf. Default: the project that the task belongs to. */
  project?: ProjectRecord | undefined;
  /** The packet was made from the project just now, and says all that the operator wrote. */
  isNewPacket?: boolean;
  /** Default: where the project's agents work. */
  place?: WorkPlace | undefined;
}

/**
 * Hands a task to an agent. Every dispatch of the page goes through here, so that none leaves without
 * what the operator has decided and written on the task's project.
 */
export async function dispatchTask(
  bridge: DispatchBridge,
  { project: sender, isNewPacket = false, place, ...request }: TaskDispatch,
): Promise<DispatchResult> {
  const project = sender ?? (await projectOf(request, bridge));
  const canon = project && (await canonOf(project, request.taskId));
  return await bridge.dispatchPacket({
    ...request,
    ...(place ?? (await workPlaceOf(project, readDefaultRepoPath(), bridge))),
    ...(project && { note: launchNote(project, !isNewPacket) }),
    ...(canon && { continuityCanon: canon }),
  });
}

async function projectOf(
  { boardFolderPath, taskId }: TaskDispatch,
  bridge: DispatchBridge,
): Promise<ProjectRecord | undefined> {
  const projects = projectsStore.getState().list();
  if (projects.length === 0) return undefined;
  // The dispatch itself judges a record that can't be read.
  const ops = await bridge.readOpsSnapshot(boardFolderPath).catch(() => null);
  return projectOfTask(projects, { boardFolderPath, ops }, taskId);
}

/** Without it the agents are handed their work all the same. */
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
