import type {
  DispatchCanon,
  DispatchRequest,
  DispatchResult,
} from "../../common/board/dispatch.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { recordCanonSnapshot } from "../board/wendrelClient.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { dispatchCanonFor } from "./dispatchCanon.js";
import { launchNote } from "./launchWords.js";
import { projectOfTask } from "./projectTasks.js";
import { type WorkPlace, workPlaceOf } from "./workPlace.js";

export type DispatchBridge = Pick<
  TavrinBridge,
  "readOpsSnapshot" | "inspectRepository" | "dispatchPacket"
>;

export interface TaskDispatch
  extends Omit<DispatchRequest, "note" | "continuityCanon" | "sandboxRepoPath" | "workFolder"> {
  /** The project that sends the task. By default, the project that the task belongs to. */
  project?: ProjectRecord | undefined;
  /**
   * The packet was just made from the project, so it already contains everything that the operator
   * wrote.
   */
  isNewPacket?: boolean;
  /** By default, the place where the project's agents work. */
  place?: WorkPlace | undefined;
}

/**
 * Sends a task to an agent. All dispatches from the page use this function, so that each includes
 * the operator's decisions and notes on the task's project.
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
  // If the record can't be read, the dispatch itself will refuse.
  const ops = await bridge.readOpsSnapshot(boardFolderPath).catch(() => null);
  return projectOfTask(projects, { boardFolderPath, ops }, taskId);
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
