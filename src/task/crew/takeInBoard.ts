/**
 * Updates a project with what the board says about its agents: their progress, the thread and the
 * canon.
 */
import { laneControlId } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { factsByTask } from "../../../common/board/standing.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { followLaneRound } from "../../laneControls/acts/laneActs.js";
import { laneRoundOf } from "../../laneControls/acts/laneRound.js";
import { returnIdOf } from "../../lanes/laneRecords.js";
import { laneVerifyRecord, resolveLaneVerifyState } from "../../lanes/verifyState.js";
import { keepUnchanged } from "../../lib/keepUnchanged.js";
import { projectCrew } from "../../project/crew.js";
import { withCrewUpdates } from "../../project/crewStatus.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { isUnderWay } from "../../project/projectWork.js";
import { type CanonOperation, canonOpsFromSignals } from "../canon/canonOperations.js";
import { tellCrew } from "../state/crewMessage.js";
import { crewStatusLabel, returnedLaneLabel } from "../state/crewTexts.js";
import {
  type BoardRead,
  crewLaneKey,
  type LaneEvidence,
  sourceIdentity,
} from "../state/laneEvidence.js";
import type { TaskPageStore } from "../state/taskPageStore.js";
import { crewAfterMoves, crewStatusFromBoard } from "./crewFromBoard.js";
import { reactToReturns } from "./reactToReturns.js";

/**
 * The ops and runs must come from the folder named here, because the three are handed on together
 * as one board read.
 */
interface SeenBoard {
  boardFolderPath: string;
  ops: OpsSnapshot;
  /** The runs of this board. */
  runs: readonly RunRecord[];
}

/** Adds what is new, and returns what the board says about each agent. */
export function takeInBoard(
  projectId: string,
  { boardFolderPath, ops, runs }: SeenBoard,
  page: TaskPageStore,
): readonly CrewLaneStatus[] {
  // These actions and `get` work on the live store, so each call of `get` below sees the changes
  // made before it.
  const { get, updateCrewStatus, chooseAgents } = projectsStore.getState();
  const before = get(projectId);
  if (!before) return [];
  const agents = crewAfterMoves(before, ops);
  // The joined texts also differ if only the order does: "a,b" against "b,a" stores the agents
  // again. Equal lists cause no write.
  if (agents.join() !== projectCrew(before).join()) chooseAgents(projectId, agents);
  // Is read again because choosing agents may have replaced the record. The statuses below have to
  // be worked out for the new agents.
  const project = get(projectId) ?? before;
  // While a launch is running, it updates its agents itself.
  const isLaunching = isUnderWay(projectId, "launch");
  // A return still gets through during a launch. Everything else is left out both of the stored
  // statuses and of the list given back to the caller.
  const crew = crewStatusFromBoard(project, ops, runs).filter(
    ({ status }) => !isLaunching || status === "returned",
  );
  // Messages, canon changes and reactions hang on this check, so taking in the same board twice
  // doesn't repeat them. It has to compare before the update below, or the two sides would be
  // equal.
  if (isNews(project, crew)) {
    updateCrewStatus(projectId, crew);
    // The operator may open the notes only after he has judged the work.
    tellCrew(projectId, crew, (lane) => labelOnBoard(lane, ops));
    // The operations come from the signals as well as the crew, and are applied one by one in the
    // order given.
    for (const operation of canonOpsFromSignals(projectId, crew, ops.recentSignals)) {
      changeCanon(projectId, operation);
    }
    // Gets the record read before the update and the updates beside it, so it can tell the old
    // state from the new one. It isn't awaited, so the board read below is published without
    // waiting for it.
    void reactToReturns({ project, updates: crew, ops, boardFolderPath, store: page });
  }
  // Happens even without news, since runs or evidence can change while the crew statuses stay the
  // same. The project is fetched once more so that lanes stored just now are included.
  const boardRead = boardReadOf(get(projectId) ?? project, { boardFolderPath, ops, runs });
  followRounds(boardRead);
  page.setState(({ boardRead: held }) => ({
    boardRead: { ...boardRead, lanes: keepUnchanged(held?.lanes ?? {}, boardRead.lanes) },
  }));
  return crew;
}

/**
 * A returned lane with a task is labelled by its verify state and by whether the task was
 * accepted. Other lanes, including a returned one without a task id, get the plain label of their
 * status.
 */
function labelOnBoard({ id, status, taskId }: CrewLaneStatus, ops: OpsSnapshot): string {
  if (status !== "returned" || !taskId) return crewStatusLabel(status).label;
  const { accepted } = factsByTask(ops)(taskId);
  return returnedLaneLabel(id, resolveLaneVerifyState(ops, taskId, id), accepted).label;
}

/** Skips the update if nothing changed, because each change stores the whole project. */
function isNews(project: ProjectRecord, crew: readonly CrewLaneStatus[]): boolean {
  // Both sides pass through withCrewUpdates, one with the updates and one with none, so anything
  // that function does to the statuses by itself doesn't count as a change. An update that repeats
  // what is stored gives equal texts.
  const lanes = (updates: readonly CrewLaneStatus[]) =>
    JSON.stringify(withCrewUpdates(project, updates).crewStatus);
  return lanes(crew) !== lanes([]);
}

/**
 * Translates each kind of operation into its store action. Opening a thread and adding a state
 * pass the whole operation on, while resolving needs just the id and the time.
 */
function changeCanon(projectId: string, operation: CanonOperation): void {
  const { openCanonThread, resolveCanonThread, appendCanonState } = projectsStore.getState();
  switch (operation.kind) {
    case "open-thread":
      openCanonThread(projectId, operation);
      break;
    case "resolve-thread":
      resolveCanonThread(projectId, operation.id, operation.resolvedAt);
      break;
    case "state":
      appendCanonState(projectId, operation);
  }
}

/**
 * Collects evidence for the stored crew, not only for the agents in the latest updates. A project
 * without crew statuses gives an empty record.
 */
function boardReadOf(project: ProjectRecord, { boardFolderPath, ops, runs }: SeenBoard): BoardRead {
  const lanes: Record<string, LaneEvidence> = {};
  for (const lane of project.crewStatus ?? []) {
    const key = crewLaneKey(lane);
    // Without a key the evidence couldn't be filed, and without a task id there is nothing to look
    // up on the board.
    if (!key || !lane.taskId) continue;
    lanes[key] = evidenceOf(ops, lane.taskId, lane.id);
  }
  return {
    projectId: project.id,
    boardFolderPath,
    sourceIdentity: sourceIdentity(project),
    lanes,
    ops,
    runs,
  };
}

/** Removes results that belong to an earlier return. */
function followRounds({ boardFolderPath, lanes, ops, runs }: BoardRead): void {
  for (const key of Object.keys(lanes)) {
    // The key is taken apart as agent, then task: "codex::T-1" gives "codex" and "T-1". This has
    // to match the form that crewLaneKey builds.
    const [agentId = "", taskId = ""] = key.split("::");
    followLaneRound(
      { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) },
      laneRoundOf(ops, runs, taskId, agentId),
    );
  }
}

/**
 * The anchor is set after the spread, so it wins over a field of the same name in the verify
 * record.
 */
function evidenceOf(ops: OpsSnapshot, taskId: string, agentId: string): LaneEvidence {
  return {
    ...laneVerifyRecord(ops, taskId, agentId),
    returnAnchor: returnIdOf(ops, taskId, agentId),
  };
}
