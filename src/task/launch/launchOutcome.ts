/** The result of a launch for each agent, and the texts about it. */
import type { LaunchAgentResult } from "../../../common/agents/agents.js";
import type { DispatchResult } from "../../../common/board/dispatch.js";
import { refusalOf } from "../../../common/lib/refusals.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { plainErrorText, writeWarningOf } from "../../lib/errorTexts.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";

/**
 * What a launch came to for one agent. `dispatch` is there once a handoff was recorded; in the
 * functions that start agents, `run` or `launch` is added together with the status "opened", and
 * "sent" means that the agent has the handoff but was not started or opened.
 */
export interface LocalLaneOutcome {
  agentId: string;
  /**
   * isHandedOver counts each status but "not-configured" as received, so a new status added here
   * counts as received too until that test is changed.
   */
  status: "opened" | "sent" | "not-configured";
  note: string;
  dispatch?: DispatchResult;
  run?: RunRecord;
  launch?: LaunchAgentResult;
}

export interface LaunchedPacket {
  taskId: string;
  filePath: string;
}

export type LocalLaunchResult =
  | {
      ok: false;
      reason:
        | "no_board_folder"
        | "other_board"
        | "source_required"
        | "no_bridge"
        | "no_agents"
        | "not_ready"
        | "create_failed";
      message: string;
    }
  | {
      ok: true;
      boardFolderPath: string;
      packet: LaunchedPacket;
      /** In the order of the project's agents. */
      agents: readonly LocalLaneOutcome[];
    };

/**
 * Flattens an outcome into the lane that a project stores. The source path is the first one known:
 * the run's workspace, then the folder of the opened app, then the packet's own file. An outcome
 * with neither `run` nor `launch`, such as a held run, therefore points to the packet file.
 */
export function crewLaneFromLaunch(
  { agentId: id, status, note, dispatch, run, launch }: LocalLaneOutcome,
  packet: LaunchedPacket,
): CrewLaneStatus {
  return {
    id,
    status,
    bridgeCapability: launch?.bridgeCapability,
    taskId: packet.taskId,
    handoffPath: dispatch?.handoffPath,
    inboxPath: dispatch?.inboxPath,
    sourcePath: run?.workspace ?? launch?.cwd ?? packet.filePath,
    lastEventAt: new Date().toISOString(),
    note,
  };
}

/** The state of an agent before anything was sent to it. */
export function unsentLane(id: string, { taskId }: LaunchedPacket): CrewLaneStatus {
  return { id, status: "ready-to-brief", taskId, lastEventAt: new Date().toISOString() };
}

/** True if at least one agent received the task, even if it isn't working yet. */
export function isHandedOver(result: LocalLaunchResult): boolean {
  // An accepted launch whose list of agents is empty gives false, because `some` finds nothing in
  // it. With one agent "not-configured" and another "sent" it gives true.
  return result.ok && result.agents.some(({ status }) => status !== "not-configured");
}

export function launchSummaryText(result: LocalLaunchResult): string {
  // A refused launch has no packet or agents to list, so its message is the whole text.
  if (!result.ok) return result.message;
  const { boardFolderPath, packet, agents } = result;
  // One value decides both the first line and the closing line about waiting, so the two can't
  // contradict each other.
  const isBegun = isHandedOver(result);
  // Each entry becomes one line, and the empty strings are blank lines. An agent adds its note and
  // then just the paths it has: with a run log and a handoff but no inbox it takes three lines.
  return [
    isBegun ? "Local agent loop started." : "No agent was handed the task.",
    "",
    `Packet: ${packet.filePath}`,
    `Board: ${boardFolderPath}`,
    "",
    "Agent lanes:",
    ...agents.flatMap(({ agentId, note, run, dispatch }) => [
      `- ${agentDisplayName(agentId)}: ${note}`,
      ...(run?.logPath ? [`  Run log: ${run.logPath}`] : []),
      ...(dispatch?.handoffPath ? [`  Handoff: ${dispatch.handoffPath}`] : []),
      ...(dispatch?.inboxPath ? [`  Inbox: ${dispatch.inboxPath}`] : []),
    ]),
    ...(isBegun ? ["", "Ostrand is now waiting for TAVRIN_SIGNAL returns from those lanes."] : []),
  ].join("\n");
}

// Notes about what was done and what wasn't

export function notHandedOverNote(taskId: string, error: unknown): string {
  // The refusal is absent when the error isn't a recognised one. The switch then reads undefined
  // and falls to the default, which still shows the error's plain text.
  const refusal = refusalOf(error);
  const message = plainErrorText(error);
  switch (refusal?.code) {
    case "AGENT_NOT_STARTED":
      return `Task ${taskId}. ${message}`;
    // This case shows the refusal's `detail` instead of the general message, since the sentence
    // already says what failed.
    case "WORKSPACE_NOT_MADE":
      return `Dispatch failed: the isolated copy could not be made. ${refusal.detail}`;
    default:
      return `Dispatch failed: ${message}`;
  }
}

/** Includes a warning if something went wrong after the dispatch was recorded. */
export function handedOverNote(taskId: string, dispatch: DispatchResult, then: string): string {
  // A missing warning is filtered out before joining, so no space is left at the end. Task "T-7"
  // with "Handoff written." and no warning gives "Task T-7. Handoff written."
  return [`Task ${taskId}. ${then}`, writeWarningOf(dispatch)].filter(Boolean).join(" ");
}

export const HANDED_OVER = "Handoff written. The agent hasn't been started.";
/**
 * Used by startRun when the agent has no permit for a run. The task still counts as sent.
 */
export const HELD_RUN =
  "Handoff written; the supervised run was not started (your boundary). Start the agent yourself when ready.";
/**
 * Used by startRun when there is a permit but the handoff names no workspace.
 */
export const RUN_WITHOUT_COPY =
  "Handoff written; the supervised run was NOT started — a sandbox was requested but the dispatch pinned none, and Ostrand will not run an agent in your primary checkout.";

/**
 * The capability that the launch reported decides how much is left to the operator: "cli-return"
 * asks nothing more of him, while the other texts ask him to check or paste the handoff. An
 * unknown capability gets the fully manual wording.
 */
export function openedAppText({ agentId, bridgeCapability }: LaunchAgentResult): string {
  const agent = agentDisplayName(agentId);
  switch (bridgeCapability) {
    case "cli-return":
      return `Handoff written and ${agent} CLI bridge launched. Watching for TAVRIN_SIGNAL return.`;
    case "cli-or-clipboard":
      return `Handoff written. ${agent} was opened and the prompt was copied; confirm Claude Code accepted it or paste the handoff manually.`;
    case "open-only":
      return `Handoff written. ${agent} opened with the inbox file and the packet prompt copied; paste it into the agent box if needed, then return a TAVRIN_SIGNAL.`;
    default:
      return "Handoff written. Open or paste the handoff manually, then return a TAVRIN_SIGNAL.";
  }
}

/**
 * Each text begins with "Handoff written." because openApp calls this with a dispatch already in
 * hand: failing to open the app doesn't take the task back. This is the difference from
 * notHandedOverNote, whose default says that the dispatch itself failed.
 */
export function notOpenedText(error: unknown): string {
  const message = plainErrorText(error);
  switch (refusalOf(error)?.code) {
    case "AGENT_NOT_STARTED":
      return `Handoff written. ${message}`;
    // This case and the next leave out the error's text and name the settings where the operator
    // can act.
    case "NO_LAUNCH_COMMAND":
      return "Handoff written. Open Settings > Local agent bridges to repair auto-open for this app.";
    case "UNKNOWN_AGENT":
      return "Handoff written. Open Settings > Local agent bridges to refresh the agent registry.";
    default:
      return `Handoff written. Automatic wake failed: ${message}`;
  }
}
