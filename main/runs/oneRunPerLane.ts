import { withoutOwnAgentId } from "../../common/agents/agents.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { isLiveStatus } from "../../common/runs/runs.js";
import { sameFolder } from "../platform/paths.js";
import { activeRuns, queuedRuns, unwatchedRuns } from "./runRecords.js";

/**
 * Identifies a lane. Only one run at a time may use it, because both would work in the same copy.
 */
export interface RunLane {
  boardFolderPath: string;
  taskId: string;
  agent: string;
  /** The isolated copy. */
  workspace: string | null;
  /** The agent's name on the board, for refusals. */
  agentName: string;
}

/** Lanes of starts that are being prepared and aren't listed as runs yet. */
const startingLanes = new Set<RunLane>();

/** Reserves the lane until it is released. Refuses if another run uses it. */
export function reserveLane(
  { boardFolderPath, taskId, agent, workspace }: Omit<RunLane, "agentName">,
  agentName: string,
): RunLane {
  const lane = { boardFolderPath, taskId, agent, workspace, agentName };
  refuseIfLaneLive(lane);
  startingLanes.add(lane);
  return lane;
}

export function releaseLane(lane: RunLane): void {
  startingLanes.delete(lane);
}

/** `ownRunId` is the run that is being started. Neither it nor its own reservation counts. */
export function refuseIfLaneLive(lane: RunLane, ownRunId?: string): void {
  const start = `start refused: ${lane.taskId} → ${lane.agentName}`;
  const refuse = (what: string) => {
    throw new Error(`${start} ${what}`);
  };
  for (const { record } of activeRuns.values()) {
    if (record.runId === ownRunId || !isSameLane(record, lane)) continue;
    if (record.status === "stopping") {
      refuse(
        `is being stopped (${withoutOwnAgentId(record.runId)}). Try again when it reads "Stopped".`,
      );
    }
    if (record.status === "running") {
      refuse(
        `is already running (${withoutOwnAgentId(record.runId)}). Stop it or wait for it to finish.`,
      );
    }
    refuse(
      `has ended and Ostrand is still saving its last output (${withoutOwnAgentId(record.runId)}). Try again in a moment.`,
    );
  }
  for (const { record, living } of unwatchedRuns.values()) {
    if (!isLiveStatus(record.status) || !isSameLane(record, lane)) continue;
    throw new RefusalError(
      "AGENT_STILL_RUNNING",
      `${start} is still running from before Ostrand was closed (${withoutOwnAgentId(record.runId)}, pid ${living[0]?.pid}). Stop it or wait for it to finish.`,
      record.runId,
    );
  }
  for (const record of queuedRuns.values()) {
    if (record.runId !== ownRunId && isSameLane(record, lane)) {
      refuse(`is already queued (${withoutOwnAgentId(record.runId)}).`);
    }
  }
  for (const starting of startingLanes) {
    if (starting !== lane && isSameLane(starting, lane)) {
      refuse("is already starting. Wait for it to appear in Agent runs.");
    }
  }
}

function isSameLane(one: Omit<RunLane, "agentName">, other: RunLane): boolean {
  return (
    one.taskId.toLowerCase() === other.taskId.toLowerCase() &&
    one.agent.toLowerCase() === other.agent.toLowerCase() &&
    // Every board has a first task, and boards with the same repository would share its copy.
    ((one.workspace && other.workspace && sameFolder(one.workspace, other.workspace)) ||
      sameFolder(one.boardFolderPath, other.boardFolderPath))
  );
}
