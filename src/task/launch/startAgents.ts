/** Starts an agent after its dispatch: either as a run of Ostrand or in the agent's own program. */

import type { DispatchResult } from "../../../common/board/dispatch.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { dispatchCanonFor } from "../../dispatch/dispatchCanon.js";
import type { CrewPermit } from "../../dispatch/mayStart.js";
import { handoffOf, requireStarted, runAgent } from "../../dispatch/runAgent.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { supervisedRunStartedNote } from "../../project/crew.js";
import { operatorAsk } from "../../project/mentionsProject.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { dispatchModeFor, workFolderFor } from "../../project/projectSource.js";
import { countStartedRun } from "../../runs/runUsageEvents.js";
import {
  HELD_RUN,
  handedOverNote,
  type LaunchedPacket,
  type LocalLaneOutcome,
  notOpenedText,
  openedAppText,
  RUN_WITHOUT_COPY,
} from "./launchOutcome.js";
import type { LocalLaunch } from "./localLaunch.js";

/**
 * An agent's permit joined with its recorded dispatch. Because the dispatch is required, the
 * functions below can't be given an agent whose handoff hasn't been written.
 */
export interface HandedOver extends CrewPermit {
  dispatch: DispatchResult;
}

/**
 * Builds the outcome that startRun and openApp fall back to, and that they extend when they
 * succeed. `then` is the sentence after the task's id in the note.
 */
export function sent(
  { agentId, dispatch }: HandedOver,
  { taskId }: LaunchedPacket,
  then: string,
): LocalLaneOutcome {
  return { agentId, status: "sent", dispatch, note: handedOverNote(taskId, dispatch, then) };
}

/**
 * Tries a supervised run. Being held back or failing to start is returned as "sent" with the
 * reason in its note, so the handoff stays on record.
 */
export async function startRun(
  { bridge, agents }: Pick<LocalLaunch, "bridge" | "agents">,
  lane: HandedOver,
  packet: LaunchedPacket,
): Promise<LocalLaneOutcome> {
  const { agentId, dispatch, handOver, run: permit } = lane;
  const handoff = handoffOf(packet.taskId, dispatch);
  // Checked before the workspace, so an agent that lacks both gets the note about the boundary.
  if (!permit) return sent(lane, packet, HELD_RUN);
  if (!handoff.workspace) return sent(lane, packet, RUN_WITHOUT_COPY);
  try {
    const run = requireStarted(await runAgent(bridge, permit, handoff));
    // The list of agents can be null or lack this agent. The bare id stands in then, so that the
    // run is still counted.
    countStartedRun(agents?.find(({ id }) => id === agentId) ?? { id: agentId }, true);
    const started = supervisedRunStartedNote(agentId, "", run.runId);
    // `status` must come after the spread, because `sent` sets "sent" and the later value wins. A
    // missing sign-in warning is filtered out of the note.
    return {
      ...sent(lane, packet, [started, handOver.signInWarning].filter(Boolean).join(" ")),
      status: "opened",
      run,
    };
  } catch (error) {
    const name = agentDisplayName(agentId);
    const problem = `Handoff written, but the supervised ${name} run failed to start: ${plainErrorText(error)}`;
    return sent(lane, packet, problem);
  }
}

/**
 * Opens the agent's own program with the paths of the handoff. If the bridge throws, the outcome
 * stays "sent" and the note tells the operator how to go on.
 */
export async function openApp(
  { project, boardFolderPath, bridge }: LocalLaunch,
  lane: HandedOver,
  { taskId, filePath: packetPath }: LaunchedPacket,
): Promise<LocalLaneOutcome> {
  const { agentId, dispatch } = lane;
  const { inboxPath, handoffPath, sandbox } = dispatch;
  // An agent with an isolated copy is opened there, never in the operator's own files.
  const sourcePath = sandbox?.workspace ?? workFolderFor(project);
  const packet = { taskId, filePath: packetPath };
  try {
    const launch = await bridge.launchAgent({
      boardFolderPath,
      agentId,
      taskId,
      title: project.title,
      packetPath,
      inboxPath,
      handoffPath,
      mode: dispatchModeFor(project.workflow),
      prompt: operatorAsk(project),
      ...(sourcePath && { sourcePath }),
    });
    return { ...sent(lane, packet, openedAppText(launch)), status: "opened", launch };
  } catch (error) {
    return sent(lane, packet, notOpenedText(error));
  }
}

/**
 * Adds to the note how many recorded decisions went along. The outcome comes back unchanged if the
 * dispatch is missing, didn't include them, or the project has none; otherwise a copy is returned.
 * With 3 decisions the note ends in "Re-grounded: 3 recorded decisions included in this handoff."
 */
export function regrounded(outcome: LocalLaneOutcome, project: ProjectRecord): LocalLaneOutcome {
  if (!outcome.dispatch?.continuityCanonIncluded) return outcome;
  const count = dispatchCanonFor(project)?.decisionCount ?? 0;
  if (count === 0) return outcome;
  const suffix = `Re-grounded: ${count} recorded decisions included in this handoff.`;
  return { ...outcome, note: `${outcome.note} ${suffix}` };
}
