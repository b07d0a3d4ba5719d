import { isManagedRunAgent } from "../../../common/agents/agentPrograms.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { laneSignInGate } from "../../agents/agentSignIn.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { agentLoopObjective } from "../../dispatch/launchWords.js";
import { workPlaceOf } from "../../dispatch/workPlace.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { reviewerText } from "../../project/crew.js";
import {
  dispatchModeFor,
  hasAttachedSource,
  needsSource,
  sourceRequiredMessage,
} from "../../project/projectSource.js";
import {
  crewLaneFromLaunch,
  HANDED_OVER,
  type LocalLaneOutcome,
  type LocalLaunchResult,
  notHandedOverNote,
  unsentLane,
} from "./laneOutcome.js";
import type { HashedPacket, LocalLaunch } from "./localLaunch.js";
import { type HandedOver, openApp, regrounded, sent, startRun } from "./startAgents.js";

/**
 * Sends one task to each agent of a project, and then starts the agents. All dispatches come first,
 * because a working agent writes into the packet, and then it can't be sent to anybody else. This
 * never throws, and a failure for one agent doesn't affect the others.
 */
export async function dispatchLocalAgents(launch: LocalLaunch): Promise<LocalLaunchResult> {
  const { project, boardFolderPath, bridge, crew } = launch;
  if (needsSource(project) && !hasAttachedSource(project)) {
    return { ok: false, reason: "source_required", message: sourceRequiredMessage(project) };
  }
  const place = await workPlaceOf(project, launch.defaultRepoPath, bridge);
  const probes = await bridge.probeAgentAuth(Object.values(place)[0]).catch(() => null);
  const gates = crew.map((agentId) => laneSignInGate(agentId, probes));
  if (gates.every(({ allow }) => !allow)) {
    return { ok: false, reason: "auth_required", message: allSignedOutText(crew) };
  }

  let packet: HashedPacket;
  try {
    packet = launch.ownPacket ?? (await makePacket(launch));
  } catch (error) {
    return { ok: false, reason: "create_failed", message: plainErrorText(error) };
  }

  const outcomes = new Map<string, LocalLaneOutcome>();
  const tell = (outcome: LocalLaneOutcome) => {
    outcomes.set(outcome.agentId, outcome);
    launch.onLane(crewLaneFromLaunch(outcome, packet), true);
  };
  // Stores the agents before anything is sent, so that the page knows whom the task didn't reach if
  // the operator leaves now.
  for (const agentId of crew) launch.onLane(unsentLane(agentId, packet), false);
  const handedOver: HandedOver[] = [];
  for (const gate of gates) {
    const { agentId } = gate;
    if (!gate.allow) {
      tell({ agentId, status: "not-configured", note: gate.refusalMessage });
      continue;
    }
    try {
      const { taskId, filePath, hash: expectedHash } = packet;
      const dispatch = await dispatchTask(bridge, {
        ...{ boardFolderPath, taskId, filePath, agentId, project, place },
        agent: agentDisplayName(agentId),
        mode: dispatchModeFor(project.workflow),
        isNewPacket: launch.ownPacket === undefined,
        ...(expectedHash !== undefined && { expectedHash }),
      });
      packet = { ...packet, hash: dispatch.hash };
      const lane = { agentId, dispatch, signInWarning: gate.warning };
      handedOver.push(lane);
      launch.onLane(crewLaneFromLaunch(sent(lane, packet, HANDED_OVER), packet), false);
    } catch (error) {
      const note = notHandedOverNote(packet.taskId, error);
      tell({ agentId, status: "not-configured", note });
    }
  }

  const hasRun = ({ agentId }: HandedOver) =>
    launch.agents?.find(({ id }) => id === agentId)?.hasManagedRun ?? isManagedRunAgent(agentId);
  const withCanon = (outcome: LocalLaneOutcome) => regrounded(outcome, project);
  const openApps = async () => {
    // These run one after another, because each puts its own prompt into the clipboard.
    for (const lane of handedOver.filter((each) => !hasRun(each))) {
      tell(withCanon(await openApp(launch, lane, packet)));
    }
  };
  // A run may wait for minutes until the computer has capacity. The others don't wait for it.
  await Promise.all([
    openApps(),
    ...handedOver
      .filter(hasRun)
      .map(async (lane) => tell(withCanon(await startRun(launch, lane, packet, place)))),
  ]);
  const agents = crew.flatMap((agentId) => outcomes.get(agentId) ?? []);
  return { ok: true, boardFolderPath, packet, agents };
}

function allSignedOutText(crew: readonly string[]): string {
  const names = crew.map((id) => agentDisplayName(id)).join(", ");
  return `Nothing was dispatched — ${names} ${crew.length > 1 ? "need" : "needs"} a login first. Open Settings → Connected apps → Fix login.`;
}

async function makePacket({
  project,
  boardFolderPath,
  bridge,
  crew,
}: LocalLaunch): Promise<HashedPacket> {
  const { filePath, filename, hash } = await bridge.createTask({
    folderPath: boardFolderPath,
    title: project.title,
    objective: agentLoopObjective(project),
    owner: agentDisplayName(crew[0] ?? "claude"),
    reviewer: reviewerText(crew),
    governor: "operator",
    state: "READY",
  });
  const taskId = /^TASK-\d+/i.exec(filename)?.[0].toUpperCase();
  if (!taskId) throw new Error(`Ostrand created a packet without a valid TASK id: ${filename}`);
  return { taskId, filePath, hash };
}
