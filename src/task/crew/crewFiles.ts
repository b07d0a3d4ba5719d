/*
 * Lets the operator open a handoff file through the bridge or read it inside the app. Opening
 * reports a failure as a notification, whereas reading returns it as text next to the title, so
 * that the viewer has something to show in either case.
 */
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { notify } from "../../lib/notify.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import type { BoardRead } from "../state/laneEvidence.js";
import type { ViewedHandoff } from "./HandoffViewer.js";

/** Opens and reads a lane's files. Nothing here changes the board. */

export async function openHandoffFile(path: string): Promise<void> {
  // Without a bridge the whole chain is skipped, and nothing happens.
  await getTavrinBridge()
    ?.openReference(path)
    .catch((error: unknown) => notify.error(sentenceText(error)));
}

/** Reads a lane's instructions from disk. */
export async function readHandoff(
  { id, taskId }: CrewLaneStatus,
  path: string,
  { source }: Pick<ProjectRecord, "source">,
  read: BoardRead | null,
): Promise<ViewedHandoff> {
  const title = `Exactly what ${agentDisplayName(id)} was given`;
  const bridge = getTavrinBridge();
  if (!bridge || !read) {
    const error = "No in-app reader is available on this surface — use Open to view the file.";
    return { title, error };
  }
  // Lanes are keyed by agent and task, as in "codex::TASK-0007". If the lane is pinned to a
  // workspace, that path is the root for reading; otherwise the project's own source folder is.
  const copy = taskId && read.lanes[`${id}::${taskId}`]?.pin?.workspacePath;
  const missionSourceRoot = copy || source?.target;
  try {
    const file = await bridge.readReturnReport({
      boardFolderPath: read.boardFolderPath,
      reportPath: path,
      ...(missionSourceRoot && { missionSourceRoot }),
    });
    // The bridge can refuse with a reason or throw, and both end as an error text instead of a
    // rejected promise.
    return file.ok
      ? { title, body: file.body, isTruncated: file.truncated }
      : { title, error: `Could not read the handoff: ${file.error || "unreadable"}` };
  } catch (error) {
    return { title, error: errorMessageOf(error) };
  }
}
