import { taskIdOfFilename } from "../../../common/board/packet/packet.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { agentLoopObjective, titleOfNextTask } from "../../dispatch/launchWords.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { reviewerText } from "../../project/crew.js";
import { dispatchModeFor } from "../../project/projectSource.js";
import {
  crewLaneFromLaunch,
  HANDED_OVER,
  type LocalLaneOutcome,
  type LocalLaunchResult,
  notHandedOverNote,
  unsentLane,
} from "./launchOutcome.js";
import type { HashedPacket, LocalLaunch } from "./localLaunch.js";
import { type HandedOver, openApp, regrounded, sent, startRun } from "./startAgents.js";

/**
 * Sends one task to each agent of a project, and then starts the agents. All dispatches come first,
 * because a working agent writes into the packet, and then it can't be sent to anybody else. This
 * never throws, and a failure for one agent doesn't affect the others.
 */
export async function dispatchLocalAgents(launch: LocalLaunch): Promise<LocalLaunchResult> {
  const { project, boardFolderPath, bridge, crew } = launch;
  let packet: HashedPacket;
  try {
    packet = launch.ownPacket ?? (await makePacket(launch));
  } catch (error) {
    return { ok: false, reason: "create_failed", message: plainErrorText(error) };
  }

  const outcomes: LocalLaneOutcome[] = [];
  const tell = (outcome: LocalLaneOutcome) => {
    outcomes.push(outcome);
    launch.onLane(crewLaneFromLaunch(outcome, packet), true);
  };
  // Stores the agents before anything is sent, so that the page knows whom the task didn't reach if
  // the operator leaves now.
  for (const { agentId } of crew) launch.onLane(unsentLane(agentId, packet), false);
  const handedOver: HandedOver[] = [];
  for (const permits of crew) {
    const { agentId, handOver } = permits;
    try {
      const { taskId, filePath, hash: expectedHash } = packet;
      const dispatch = await dispatchTask(bridge, handOver, {
        ...{ taskId, filePath },
        mode: dispatchModeFor(project.workflow),
        ...(expectedHash !== undefined && { expectedHash }),
      });
      packet = { ...packet, hash: dispatch.hash };
      const lane = { ...permits, dispatch };
      handedOver.push(lane);
      launch.onLane(crewLaneFromLaunch(sent(lane, packet, HANDED_OVER), packet), false);
    } catch (error) {
      const note = notHandedOverNote(packet.taskId, error);
      tell({ agentId, status: "not-configured", note });
    }
  }

  const withCanon = (outcome: LocalLaneOutcome) => regrounded(outcome, project);
  const openApps = async () => {
    // These run one after another, because each puts its own prompt into the clipboard.
    for (const lane of handedOver.filter((each) => !each.handOver.canRun)) {
      tell(withCanon(await openApp(launch, lane, packet)));
    }
  };
  // A run may wait for minutes until the computer has capacity. The others don't wait for it.
  await Promise.all([
    openApps(),
    ...handedOver
      .filter((lane) => lane.handOver.canRun)
      .map(async (lane) => tell(withCanon(await startRun(launch, lane, packet)))),
  ]);
  const inOrder = crew.flatMap(({ agentId }) =>
    outcomes.filter((outcome) => outcome.agentId === agentId),
  );
  return { ok: true, boardFolderPath, packet, agents: inOrder };
}

async function makePacket({
  project,
  boardFolderPath,
  bridge,
  crew,
  terms,
}: LocalLaunch): Promise<HashedPacket> {
  const ids = crew.map(({ agentId }) => agentId);
  const { others = [], ...lists } = terms ?? {};
  const { filePath, filename, hash } = await bridge.createTask({
    folderPath: boardFolderPath,
    title: titleOfNextTask(project),
    objective: [
      agentLoopObjective(project),
      // The next packet reads them from this section again.
      ...(others.length > 0 ? ["", "## Scope", ""] : []),
      ...others.map((text) => `- ${text}`),
    ].join("\n"),
    owner: agentDisplayName(ids[0] ?? "claude"),
    reviewer: reviewerText(ids),
    governor: "operator",
    state: "READY",
    ...lists,
  });
  const taskId = taskIdOfFilename(filename);
  if (!taskId) throw new Error(`Ostrand created a packet without a valid TASK id: ${filename}`);
  return { taskId, filePath, hash };
}
