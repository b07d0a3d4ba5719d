/**
 * Compares new returns with a project's decisions. An agent that goes against a decision is
 * reminded of it in its next instructions, which the record calls a reground. If that happens again,
 * the operator is told: the drift escalates. Tasks are never changed here.
 */

import type { OpsSnapshot, RecentSignal } from "../../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { boardClient } from "../../board/useBoard.js";
import {
  reminderSavedMessage,
  reminderUnsavedMessage,
  repeatDriftMessage,
} from "../../drift/driftMessages.js";
import {
  type AgentLabel,
  createReminderGate,
  type DriftNotification,
  type DriftResult,
  escalationNotices,
  escalationNotification,
} from "../../drift/driftNotifications.js";
import { type DriftReaction, planDriftReactions } from "../../drift/driftReactions.js";
import { type Escalated, refereeEscalations } from "../../drift/referee/autoReferee.js";
import { detectDriftOnReturns } from "../../drift/textCheck/returnedDrift.js";
import { signalsOfRound } from "../../lanes/laneRecords.js";
import { trustedDispatchPin } from "../../lanes/verifyState.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import type { ChatMessage, CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import type { TaskPageStore } from "../state/taskPageStore.js";

interface SyncedReturns {
  project: ProjectRecord;
  /** The state of each lane of the project's crew. */
  updates: readonly CrewLaneStatus[];
  ops: OpsSnapshot;
  boardFolderPath: string;
  store: TaskPageStore;
}

/**
 * Handles one project's returns at a time, even if its page was closed and opened again. Otherwise
 * a second run wouldn't see what the first one has already reported. Never rejects.
 */
export async function reactToReturns(synced: SyncedReturns): Promise<void> {
  try {
    const escalated = await queue.run(synced.project.id, () => react(synced));
    // A referee takes a while, so it runs in a queue of its own and doesn't delay the next return.
    if (escalated) await queue.run(REFEREE, () => refereeEscalations(escalated));
  } catch (error) {
    console.warn(
      `[drift-detect] drift-on-sync failed (sync still lands): ${errorMessageOf(error)}`,
    );
  }
}

const queue = createKeyedQueue();
const REFEREE = "referee";

/** Returns what a referee should read, if anything. */
async function react(synced: SyncedReturns): Promise<Escalated | undefined> {
  const { updates, ops, boardFolderPath, store } = synced;
  const bridge = getTavrinBridge();
  const project = projectsStore.getState().get(synced.project.id);
  if (!bridge || !project) return undefined;
  const agentLabel: AgentLabel = (id) =>
    agentDisplayName(id, ops.agents.find((agent) => agent.id === id)?.name);

  const found = await detectDriftOnReturns({
    canon: project.canon ?? null,
    updates,
    signals: ops.recentSignals,
    checkedSignalIds: store.getState().checkedReturns,
    readReport: (reportPath, lane) => readReport(reportPath, lane, { synced, bridge }),
  });
  const results = withoutToldDrift(found, project, ops);
  const reactions = planDriftReactions(results, ops);
  if (reactions.length === 0) return undefined;
  const regrounds = reactions.filter(({ kind }) => kind === "reground");
  const escalations = reactions.filter(({ kind }) => kind === "escalate");

  const remindedSignalIds = new Set<string>();
  for (const reground of regrounds) {
    const isNews = await remind(reground, { project, boardFolderPath, agentLabel, bridge });
    if (isNews) remindedSignalIds.add(reground.signalId);
  }
  const awaitsReview = reviewGate(project, synced);
  const notices = escalationNotices({
    results,
    remindedSignalIds,
    escalatedSignalIds: new Set(escalations.map(({ signalId }) => signalId)),
    projectId: project.id,
    agentLabel,
    awaitsReview,
  });
  for (const notice of notices) notify(bridge, notice);
  for (const escalation of escalations) {
    tellOperator(escalation, { project, agentLabel, awaitsReview, bridge });
  }
  if (escalations.length === 0) return undefined;
  const { id: projectId } = project;
  return { projectId, boardFolderPath, results, escalations, ops, agentLabel, bridge };
}

/** An agent's reports are in its isolated copy, so they are read from there. */
async function readReport(
  reportPath: string,
  { id, taskId = "" }: CrewLaneStatus,
  {
    synced: { project, ops, boardFolderPath },
    bridge,
  }: { synced: SyncedReturns; bridge: Pick<TavrinBridge, "readReturnReport"> },
): Promise<string | null> {
  const pin = trustedDispatchPin(ops, taskId, id);
  const sourceRoot = pin.ok ? pin.workspacePath : project.source?.target;
  const report = await bridge.readReturnReport({
    boardFolderPath,
    reportPath,
    ...(sourceRoot && { missionSourceRoot: sourceRoot }),
  });
  return report.ok ? report.body : null;
}

// The project's messages. Each is sent only once, so they also show which findings have already
// been reported

function reminderId(projectId: string, signalId: string, decisionId: string): string {
  return `m-reground-${projectId}-${signalId}-${decisionId}`;
}

function escalationId(projectId: string, signalId: string, decisionId: string): string {
  return `m-escalate-${projectId}-${signalId}-${decisionId}`;
}

/**
 * When a page is opened again, it checks old returns again. Without this filter, one mistake would
 * count twice.
 */
function withoutToldDrift(
  results: readonly DriftResult[],
  { id: projectId, chat }: ProjectRecord,
  ops: OpsSnapshot,
): DriftResult[] {
  const told = new Set(chat.map(({ id }) => id));
  return results.flatMap((result) => {
    const signalIds = [result.signalId, ...otherCopies(result, ops)];
    const flags = result.flags.filter(({ contradictedDecisionId: decisionId }) =>
      signalIds.every(
        (signalId) =>
          !told.has(reminderId(projectId, signalId, decisionId)) &&
          !told.has(escalationId(projectId, signalId, decisionId)),
      ),
    );
    return flags.length > 0 ? [{ ...result, flags }] : [];
  });
}

/**
 * Agents write each return twice, into their instructions and into the packet. One of the two is
 * withheld, but may have been checked first.
 */
function otherCopies({ signalId, agentId, taskId }: DriftResult, ops: OpsSnapshot): string[] {
  const isWithheld = (signal: RecentSignal) => signal.assignmentStatus !== undefined;
  const round = signalsOfRound(ops, taskId, agentId);
  const own = round.find(({ id }) => id === signalId);
  return round
    .filter((signal) => own && isWithheld(signal) !== isWithheld(own))
    .map(({ id }) => id);
}

/** Returns whether the operator still has to be told. */
async function remind(
  { laneId, taskId, signalId, flag }: DriftReaction,
  place: {
    project: ProjectRecord;
    boardFolderPath: string;
    agentLabel: AgentLabel;
    bridge: Pick<TavrinBridge, "appendAutoReground">;
  },
): Promise<boolean> {
  const { project, boardFolderPath, agentLabel, bridge } = place;
  const { contradictedDecisionId: decisionId, decisionText } = flag;
  const drift = { agentLabel: agentLabel(laneId), taskId, decisionText };
  const message = (body: string, pill: ChatMessage["pill"]) =>
    projectsStore.getState().appendChatOnce(project.id, {
      id: reminderId(project.id, signalId, decisionId),
      role: "corvane",
      label: "Ostrand · reminder",
      body,
      pill,
    });
  try {
    const reminder = await bridge.appendAutoReground({
      boardFolderPath,
      taskId,
      agentId: laneId,
      regroundedDecisionId: decisionId,
      note: decisionText,
    });
    if (!reminder.ok) {
      const body = reminderUnsavedMessage({ ...drift, reason: reminder.reason });
      return message(body, { variant: "alert", text: "Reminder not saved" });
    }
    if (reminder.alreadyPending) return false;
    const body = reminderSavedMessage({ ...drift, recordId: reminder.recordId });
    return message(body, { variant: "active", text: "Reminder queued" });
  } catch (error) {
    console.warn(`[drift-reground] mint failed (sync still lands): ${errorMessageOf(error)}`);
    return false;
  }
}

function tellOperator(
  { laneId, taskId, signalId, flag }: DriftReaction,
  place: {
    project: ProjectRecord;
    agentLabel: AgentLabel;
    awaitsReview: (taskId: string) => boolean;
    bridge: Pick<TavrinBridge, "notifyDrift">;
  },
): void {
  const { project, awaitsReview, bridge } = place;
  const { contradictedDecisionId: decisionId, decisionText } = flag;
  const agentLabel = place.agentLabel(laneId);
  const isNews = projectsStore.getState().appendChatOnce(project.id, {
    id: escalationId(project.id, signalId, decisionId),
    role: "corvane",
    label: "Ostrand · needs your review",
    body: repeatDriftMessage({ agentLabel, taskId, decisionText }),
    pill: { variant: "alert", text: "Needs your review" },
  });
  if (!isNews || !awaitsReview(taskId)) return;
  const { id: projectId } = project;
  notify(bridge, escalationNotification({ agentLabel, laneId, taskId, decisionText, projectId }));
}

function reviewGate(
  { crewStatus = [] }: ProjectRecord,
  { updates, ops }: SyncedReturns,
): (taskId: string) => boolean {
  const { packets } = boardClient.getState();
  const taskIdsOf = (lanes: readonly CrewLaneStatus[]) =>
    lanes.flatMap(({ taskId }) => taskId ?? []);
  return createReminderGate({
    trackedTaskIds: taskIdsOf(crewStatus),
    syncedTaskIds: taskIdsOf(updates),
    assignedTaskIds: ops.laneAssignments.map(({ taskId }) => taskId),
    packetStates: new Map(packets.map(({ id, state }) => [id, state])),
  });
}

/** If the notification can't be shown, nothing is lost: the project's messages say the same. */
function notify(bridge: Pick<TavrinBridge, "notifyDrift">, notice: DriftNotification): void {
  void bridge.notifyDrift(notice).catch(() => {});
}
