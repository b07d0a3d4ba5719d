/*
 * Takes a project from the request to start its agents to a message in its chat. `launch` reads
 * the board, settles whether a second task is wanted, checks what could prevent a start and asks
 * for permits, before `dispatchLocalAgents` sends anything. Its result is either a success or a
 * refusal with a reason, and `tellResult` writes both into the chat, while null adds no such
 * message. Meanwhile, `showLane` stores the progress of each agent in the project.
 */
import { ACTION_LABELS } from "../../../common/guard/boundaryRules.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { boardClient } from "../../board/useBoard.js";
import { type CrewAnswer, mayLaunch } from "../../dispatch/mayStart.js";
import type { StartRefusal } from "../../dispatch/startRefusal.js";
import { termsOfPacket } from "../../drift/textCheck/packetDecisions.js";
import { isWorkUnmerged } from "../../lanes/unmergedWork.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { clockTime } from "../../lib/times.js";
import { projectCrew } from "../../project/crew.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import {
  hasAttachedSource,
  needsSource,
  sourceRequiredMessage,
} from "../../project/projectSource.js";
import { projectsStore } from "../../project/projectsStore.js";
import { runForProject } from "../../project/projectWork.js";
import { isOfBoard, latestTaskOf, otherBoardText } from "../../project/tasksOfProject.js";
import { tellCrew } from "../state/crewMessage.js";
import { relaunchQuestions } from "../state/relaunchQuestion.js";
import {
  postBoundaryHold,
  recordBoundaryConsent,
  recordBoundaryProceedOnce,
} from "./boundaryRecords.js";
import { dispatchLocalAgents } from "./dispatchLocalAgents.js";
import {
  crewLaneFromLaunch,
  isHandedOver,
  type LocalLaneOutcome,
  type LocalLaunchResult,
  launchSummaryText,
} from "./launchOutcome.js";
import { keepLaunchRefusals } from "./refusedAgents.js";

/**
 * With `agentId` the launch never counts as a second one: it hands out the latest task's packet
 * again, and the operator isn't asked about a new task.
 */
interface LaunchOptions {
  /** Starts only this agent, which hasn't received the latest task yet. */
  agentId?: string;
  /** Called unless the operator is asked whether he wants a second task, and doesn't. */
  onAgreed?: () => void;
}

/**
 * Starts a project's agents, as far as the operator's rules allow. Only one launch runs at a time.
 */
export function launchLocalAgents(projectId: string, options: LaunchOptions = {}): Promise<void> {
  return runForProject(projectId, "launch", async () => {
    const project = projectsStore.getState().get(projectId);
    if (!project) return;
    const result = await launch(project, options);
    // After null there is nothing to add: the operator declined, or what his rules held back was
    // already posted.
    if (result) tellResult(project, result);
  });
}

/** Null if the operator or his rules allow none of the agents. */
async function launch(
  project: ProjectRecord,
  { agentId, onAgreed }: LaunchOptions,
): Promise<LocalLaunchResult | null> {
  // Must come first. With an old count, a task that was just dispatched would look unsent, and the
  // operator wouldn't be asked about a second one.
  await boardClient.getState().refresh();
  const { folderPath, opsSnapshot, packetsById } = boardClient.getState();
  // Empty if the project has no task yet, and then a first one is created. For TASK-0001 with a
  // count of 1, launching all agents means a second task, and with a count of 0 its own packet is
  // handed out.
  const taskId = latestTaskOf(project) ?? "";
  // If the latest task was already sent to somebody, launching all agents again creates a new one.
  const isSecond =
    agentId === undefined && Boolean(taskId && opsSnapshot?.taskDispatchCounts[taskId]);
  if (isSecond && !(await isSecondWanted(project, taskId))) return null;
  // Comes before the remaining checks, so it doesn't mean that the launch will succeed. It is also
  // called when no question was needed.
  onAgreed?.();
  const bridge = getTavrinBridge();
  if (!bridge) {
    return refused("no_bridge", "Local agent launch only runs inside the installed Ostrand app.");
  }
  if (!folderPath) {
    return refused(
      "no_board_folder",
      "No Ostrand board folder is connected. Open Project setup and choose where Ostrand should store project history first.",
    );
  }
  if (!isOfBoard(project, folderPath)) {
    return refused("other_board", otherBoardText(project));
  }
  const agents = opsSnapshot?.agents ?? null;
  const crew = projectCrew(
    project,
    agents?.map(({ id }) => id),
  ).filter((id) => agentId === undefined || id === agentId);
  // This also applies if the one requested agent isn't in the crew.
  if (crew.length === 0) {
    return refused("no_agents", "None of this task's agents is in the board's list of agents.");
  }
  // Separates three cases. An own task needs its packet, a second task uses the old packet only
  // for its terms, and a first task has no packet at all.
  const isOwn = taskId && !isSecond;
  const packet = packetsById.get(taskId);
  // Only an own task fails without its file. A second one is then created without the old terms.
  if (isOwn && !packet) {
    return refused(
      "create_failed",
      `${taskId} has no file on the board, so it can't be handed out. Nothing was dispatched.`,
    );
  }

  if (needsSource(project) && !hasAttachedSource(project)) {
    return refused("source_required", sourceRequiredMessage(project));
  }
  // A task that is still to be created has no id to ask about.
  const question = { boardFolderPath: folderPath, ...(isOwn && { taskId }) };
  const may = await mayLaunch(bridge, { ...question, project, crew });
  keepLaunchRefusals(project.id, may?.refusals ?? new Map());
  if (!may) return null;
  // These refusals are a map by agent id. `boundaries` has a separate list of its own, which
  // `tellBoundaries` posts.
  const { boundaries, refusals, permits } = may;
  // Comes before the returns below, so holds and consents are recorded even if nothing is
  // dispatched.
  tellBoundaries(project, boundaries);
  // Has to precede the check of `proceed`, which returns null and would leave the operator without
  // these reasons.
  if (refusals.size === crew.length) return refused("not_ready", allRefusedText(refusals));
  if (!boundaries.proceed) return null;
  // The packet decides what `dispatchLocalAgents` does: with `ownPacket` it sends the existing
  // file, otherwise it creates a task, with the old terms if there are any. A missing file hash
  // becomes undefined, and the first dispatch then expects no particular hash.
  const work = {
    ...{ project, boardFolderPath: folderPath, bridge, crew: permits, agents },
    ...(packet &&
      (isOwn
        ? { ownPacket: { taskId, filePath: packet.filePath, hash: packet.fileHash ?? undefined } }
        : { terms: termsOfPacket(packet.rawMarkdown) })),
    onLane: (lane: CrewLaneStatus, isOutcome: boolean) => showLane(project.id, lane, isOutcome),
  };
  // All questions were asked before.
  const result = await runForProject(project.id, "dispatch", () => dispatchLocalAgents(work));
  // Without a packet there is no task to which the lanes of the refused agents could belong.
  if (!result.ok) return result;
  // Agents that were refused while others were permitted. Their lanes wait until now because they
  // need the packet, which may have been created only during the dispatch.
  const unable = [...refusals].map(([id, { message: note }]): LocalLaneOutcome => {
    const outcome = { agentId: id, status: "not-configured", note } as const;
    showLane(project.id, crewLaneFromLaunch(outcome, result.packet), true);
    return outcome;
  });
  return { ...result, agents: [...result.agents, ...unable] };
}

/**
 * Asks the operator whether he wants another task, and tells him if the work on the last one isn't
 * merged yet.
 */
async function isSecondWanted(project: ProjectRecord, taskId: string): Promise<boolean> {
  const agents = projectCrew(project).map((id) => agentDisplayName(id));
  const { folderPath: boardFolderPath, opsSnapshot, packetsById } = boardClient.getState();
  const bridge = getTavrinBridge();
  const task = { taskId, state: packetsById.get(taskId)?.state ?? "UNKNOWN" };
  // The bridge and the folder are checked only later in `launch`, so they may be absent here. The
  // question is then asked all the same, with `isUnmerged` false.
  const isUnmerged =
    bridge && boardFolderPath && opsSnapshot
      ? await isWorkUnmerged(opsSnapshot, task, (workspacePath) =>
          bridge.laneDiff({ workspacePath, boardFolderPath, taskId }),
        )
      : false;
  // Three names are joined like "Codex, Cursor, and Claude".
  const question = { taskId, agents: new Intl.ListFormat("en").format(agents), isUnmerged };
  // Anything but an explicit yes counts as no.
  return (await relaunchQuestions.ask(question)) === true;
}

/** Agents are often refused for the same reason. */
function allRefusedText(refusals: ReadonlyMap<string, StartRefusal>): string {
  // A set keeps each message once, in the order of its first appearance. Three agents with two
  // different reasons give two paragraphs.
  const reasons = new Set([...refusals.values()].map(({ message }) => message));
  const text = [...reasons].join("\n\n");
  // The opening sentence is left out if one of the reasons already says it, in whatever case.
  return /nothing was dispatched/i.test(text) ? text : `Nothing was dispatched.\n\n${text}`;
}

type Refusal = Extract<LocalLaunchResult, { ok: false }>;

const refused = (reason: Refusal["reason"], message: string): Refusal => ({
  ok: false,
  reason,
  message,
});

/**
 * Decides nothing itself. It writes what the rules held back, what the operator agreed to and what
 * he let through once into the project's records.
 */
function tellBoundaries(project: ProjectRecord, boundaries: CrewAnswer["boundaries"]): void {
  const { refusals, holdMessage, consents, proceededUnreadable, allowedAgents } = boundaries;
  for (const { agentId, message } of refusals) {
    postBoundaryHold(project, message);
    // A row without a task id still counts as new, so a repeated refusal updates its note.
    const isNew = !project.crewStatus?.some(({ id, taskId }) => id === agentId && taskId);
    // If the agent has worked on a task before, its row keeps showing that.
    if (isNew)
      showLane(project.id, { id: agentId, status: "ready-to-brief", note: message }, false);
  }
  if (holdMessage !== null) postBoundaryHold(project, holdMessage);
  for (const consent of consents) {
    const what = `${ACTION_LABELS[consent.kind]} to ${agentDisplayName(consent.agentId)} on this project`;
    recordBoundaryConsent(project, what, consent);
  }
  if (proceededUnreadable) {
    const names = allowedAgents.map((id) => agentDisplayName(id)).join(", ") || "none";
    const what = `lane: ${ACTION_LABELS["local-dispatch"]}, agents: ${names}`;
    recordBoundaryProceedOnce(project, what);
  }
}

/**
 * An agent may return its work before the call that started it has finished. The return is then
 * kept.
 */
function showLane(projectId: string, lane: CrewLaneStatus, isOutcome: boolean): void {
  const { get, updateCrewStatus } = projectsStore.getState();
  const known = get(projectId)?.crewStatus?.find(({ id }) => id === lane.id);
  // The task has to match too: a return for TASK-0001 doesn't block the lane of TASK-0002. Leaving
  // here also skips the message to the crew.
  if (known?.status === "returned" && known.taskId === lane.taskId) return;
  updateCrewStatus(projectId, [lane]);
  // Interim steps change only the agent's row. Final outcomes are told to the crew as well.
  if (isOutcome) tellCrew(projectId, [lane]);
}

/** For the label above the message, which says the rest. */
const REFUSALS: Readonly<Record<Refusal["reason"], string>> = {
  no_board_folder: "no board",
  other_board: "another board",
  source_required: "source needed",
  no_bridge: "desktop app needed",
  no_agents: "no agents",
  not_ready: "not ready",
  create_failed: "task not written",
};

/**
 * A launch can succeed as a whole and still reach nobody, for example if every dispatch failed. It
 * then gets the alert with "not handed over", because `REFUSALS` has words only for launches that
 * were refused.
 */
function tellResult({ id: projectId }: ProjectRecord, result: LocalLaunchResult): void {
  const now = new Date();
  const body = launchSummaryText(result);
  projectsStore.getState().appendChat(
    projectId,
    isHandedOver(result)
      ? {
          id: `m-local-loop-${projectId}-${now.getTime()}`,
          role: "corvane",
          label: `Ostrand · local launch · ${clockTime(now)}`,
          pill: { variant: "active", text: "Local handoffs written" },
          body,
        }
      : {
          id: `m-local-loop-err-${projectId}-${now.getTime()}`,
          role: "system",
          label: `Local launch · ${result.ok ? "not handed over" : REFUSALS[result.reason]} · ${clockTime(now)}`,
          pill: { variant: "alert", text: "Launch blocked" },
          body,
        },
  );
  // Not awaited, so the launch counts as finished while the board is still being read again.
  void boardClient.getState().refresh();
}
