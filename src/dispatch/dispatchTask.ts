import type {
  DispatchCanon,
  DispatchRequest,
  DispatchResult,
} from "../../common/board/dispatch.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { recordCanonSnapshot } from "../board/wendrelClient.js";
import { rememberTaskRepository } from "../lib/workSettings.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { dispatchCanonFor, ownDecisions } from "./dispatchCanon.js";
import { launchNote, WORDS_MAX_CHARS, wordsToSend } from "./launchWords.js";
import type { StartPermit } from "./mayStart.js";

export type TaskDispatch = Pick<
  DispatchRequest,
  "taskId" | "filePath" | "mode" | "expectedHash" | "revision" | "wendrelBundle"
>;

/**
 * Sends a task to an agent. All dispatches from the page use this function, so that each includes
 * the operator's decisions and notes on the task's project.
 */
export async function dispatchTask(
  bridge: Pick<TavrinBridge, "dispatchPacket">,
  permit: StartPermit<"handOver">,
  request: TaskDispatch,
): Promise<DispatchResult> {
  const { boardFolderPath, agentId, agentName, place, revision } = permit;
  const wordsAt = new Date().toISOString();
  // The operator may have said more since he was asked whether to start.
  const project =
    permit.project && (projectsStore.getState().get(permit.project.id) ?? permit.project);
  const canon = project && (await canonOf(project, request.taskId));
  const result = await bridge.dispatchPacket({
    ...(revision && { revision }),
    ...request,
    ...place,
    boardFolderPath,
    agent: agentName,
    ...(agentId !== undefined && { agentId }),
    standingDecisions: {},
    ...(project && { ...wordsOf(project), wordsAt }),
    ...(canon && { continuityCanon: canon }),
  });
  // No form has named the repository of a task that was made otherwise, and its copy can be gone one day.
  if (place && "sandboxRepoPath" in place) {
    rememberTaskRepository({ boardFolderPath, taskId: request.taskId }, place.sandboxRepoPath);
  }
  return result;
}

function wordsOf(project: ProjectRecord): Partial<DispatchRequest> {
  const { isCut, ...words } = wordsToSend(project);
  if (isCut) {
    projectsStore.getState().appendChatOnce(project.id, {
      id: `m-${project.id}-words-cut-${project.chat.findLast(({ role }) => role === "operator")?.id}`,
      role: "system",
      label: "Ostrand",
      pill: { variant: "alert", text: "Not sent whole" },
      body: `What you wrote and attached here is longer than ${WORDS_MAX_CHARS.toLocaleString("en")} characters. Your agents get the longest texts without their ends, and are told so.`,
    });
  }
  const standing = ownDecisions(project.canon);
  return {
    ...words,
    note: launchNote(project),
    standingDecisions: Object.fromEntries(
      standing.map(({ id, decisionText }) => [id, decisionText]),
    ),
  };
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
