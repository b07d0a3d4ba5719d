/** Writes to a project's log on the board what the operator said and did in its thread. */
import type {
  BroadcastEvent,
  MissionInitEvent,
  OperatorActionEvent,
} from "../../../common/authority/missions.js";
import { getTavrinBridge, savedBoardFolderPath } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { operatorAsk } from "../../project/mentionsProject.js";
import {
  missionBroadcastEvent,
  missionInitEvent,
  operatorActionEvent,
} from "../../project/missionEvents.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";

export type MissionPost =
  | { ok: true }
  | { ok: false; reason: "no_board_folder" | "no_bridge" | "write_failed"; message: string };

/** `init` becomes the first line of the log if there is no log yet. This never throws. */
async function postMissionEvent(
  event: BroadcastEvent | OperatorActionEvent,
  init: MissionInitEvent,
): Promise<MissionPost> {
  const boardFolderPath = savedBoardFolderPath();
  if (boardFolderPath === null) {
    return { ok: false, reason: "no_board_folder", message: "No connected board folder." };
  }
  const bridge = getTavrinBridge();
  if (!bridge) {
    const message = "Task logging is available only inside the packaged desktop app.";
    return { ok: false, reason: "no_bridge", message };
  }
  try {
    await bridge.missionAppendEvent({ boardFolderPath, event, init });
    return { ok: true };
  } catch (error) {
    return { ok: false, reason: "write_failed", message: plainErrorText(error) };
  }
}

/** Starts the log of a new project with the operator's request. */
export function startMissionLog(project: ProjectRecord): Promise<MissionPost> {
  const text = operatorAsk(project);
  // The thread may be made long after the task was asked for.
  const at = project.chat.find(({ role }) => role === "operator")?.at;
  return postMissionEvent(
    missionBroadcastEvent({ project, text, sequence: 1, ...(at && { at }) }),
    missionInitEvent(project),
  );
}

/**
 * `project` must not contain the message yet, because its number is derived from the length of the
 * thread.
 */
export function appendBroadcastForMessage(
  project: ProjectRecord,
  { body }: Pick<ChatMessage, "body">,
): Promise<MissionPost> {
  const sequence = project.chat.length + 1;
  return postMissionEvent(
    missionBroadcastEvent({ project, text: body, sequence }),
    missionInitEvent(project),
  );
}

/**
 * Adds an action that belongs to the operator's last message. `project` must not contain the
 * message about the action yet.
 */
export function appendOperatorActionEvent(
  project: ProjectRecord,
  label: string,
): Promise<MissionPost> {
  const said = project.chat.filter(({ role }) => role === "operator").length;
  return postMissionEvent(
    operatorActionEvent({
      project,
      label,
      actionSequence: project.chat.length + 1,
      transmissionSequence: Math.max(said, 1),
    }),
    missionInitEvent(project),
  );
}
