/** A project's log on the board: what the operator said and did in its thread. */
import type {
  BroadcastEvent,
  MissionInitEvent,
  OperatorActionEvent,
} from "../../common/authority/missions.js";
import { getTavrinBridge, savedBoardFolderPath } from "../lib/bridge.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { missionBroadcastEvent, missionInitEvent, operatorActionEvent } from "./missionEvents.js";
import { operatorAsk } from "./project/projectMatch.js";
import type { ChatMessage, ProjectRecord } from "./project/projectRecord.js";

export type MissionPost =
  | { ok: true }
  | { ok: false; reason: "no_board_folder" | "no_bridge" | "write_failed"; message: string };

/** `init` is the first line of the log, written only where there is none yet. It never throws. */
export async function postMissionEvent(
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

/** Begins the log of a new project with what the operator asked for. */
export function startMissionLog(project: ProjectRecord): Promise<MissionPost> {
  const text = operatorAsk(project);
  return postMissionEvent(
    missionBroadcastEvent({ project, text, sequence: 1 }),
    missionInitEvent(project),
  );
}

/** `project` is as it was before it got the message. */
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

/** It belongs to what the operator said last. `project` is as it was before it got the message. */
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
