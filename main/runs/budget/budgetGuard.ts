import { withoutOwnAgentId } from "../../../common/agents/agents.js";
import type { RunStartInput } from "../../../common/runs/runs.js";
import {
  type BoardBurn,
  START_BRAKE_SETTING_PATH,
  type UsageHold,
} from "../../../common/runs/startBrake.js";
import { agentNameOnBoard } from "../../agents/agentRegistry.js";
import { boardUsageKey } from "../runFolders.js";
import { type LiveUsage, measureRunLogs } from "./boardUsage.js";
import { budgetCeilingFromEnv } from "./budgetCeiling.js";

/** Refuses to start agents on a board whose measured usage has reached the start brake. */

interface BudgetVerdict {
  ceiling: number;
  measuredTokens: number;
  breached: boolean;
  overBy: number;
  runsWithUnknownCost: number;
  heldByRunningUsage: UsageHold | null;
}

/** By board. A hold ends when the application quits or the operator raises the ceiling above it. */
const holds = new Map<string, UsageHold>();

export function holdStartsForRunningUsage(boardFolderPath: string, hold: UsageHold): void {
  holds.set(boardUsageKey(boardFolderPath), hold);
}

/**
 * The hold that applies with this ceiling. A higher ceiling suspends it, and a lower one restores
 * it.
 */
export function runningUsageHold(boardFolderPath: string, ceiling: number): UsageHold | null {
  const hold = holds.get(boardUsageKey(boardFolderPath));
  return hold && ceiling > 0 && ceiling <= hold.ceiling ? hold : null;
}

/** Null when there is no ceiling, and so no brake. */
export async function checkBudget(
  boardFolderPath: string,
  ceiling: number,
  live: LiveUsage = new Map(),
): Promise<BudgetVerdict | null> {
  if (ceiling <= 0) return null;
  const { measuredTokens, runsWithUnknownCost } = await measureRunLogs(boardFolderPath, live);
  // Read after the measurement, because a hold may have been placed in the meantime.
  const heldByRunningUsage = runningUsageHold(boardFolderPath, ceiling);
  return {
    ceiling,
    measuredTokens,
    breached: measuredTokens >= ceiling || heldByRunningUsage !== null,
    overBy: Math.max(0, measuredTokens - ceiling),
    runsWithUnknownCost,
    heldByRunningUsage,
  };
}

/**
 * Applies the brake to an agent that isn't supervised. Such an agent writes no log and reports no
 * usage.
 */
export async function assertSpawnWithinBudget(
  boardFolderPath: string,
  agent: string,
  taskId: string,
  env = process.env,
): Promise<void> {
  const verdict = await checkBudget(boardFolderPath, budgetCeilingFromEnv(env));
  await refuseIfBreached({ boardFolderPath, agent, taskId: taskId || "(no task)" }, verdict);
}

export async function measureBoardBurn(
  boardFolderPath: string,
  env = process.env,
): Promise<BoardBurn> {
  return {
    ...(await measureRunLogs(boardFolderPath, new Map())),
    startsHeldByRunningUsage: runningUsageHold(boardFolderPath, budgetCeilingFromEnv(env)),
  };
}

/** Throws when the board has reached its brake. */
export async function refuseIfBreached(
  { boardFolderPath, agent, taskId }: Pick<RunStartInput, "boardFolderPath" | "agent" | "taskId">,
  verdict: BudgetVerdict | null,
): Promise<void> {
  if (!verdict?.breached) return;
  const nameOf = (id: string) => agentNameOnBoard(boardFolderPath, id);
  const { heldByRunningUsage: hold } = verdict;
  const heldByRunningUsage = hold && { ...hold, agent: await nameOf(hold.agent) };
  throw new Error(
    budgetBreachMessage(await nameOf(agent), taskId, { ...verdict, heldByRunningUsage }),
  );
}

function budgetBreachMessage(agent: string, taskId: string, verdict: BudgetVerdict): string {
  const { ceiling, measuredTokens, overBy, runsWithUnknownCost: unknown } = verdict;
  const head = `Ostrand didn't start ${agent} on ${taskId}: this board has reached your start brake. `;
  const floorNote =
    unknown === 0
      ? ""
      : ` ${unknown} ${unknown === 1 ? "run" : "runs"} didn't report usage, so real usage is at least this.`;
  const hold = verdict.heldByRunningUsage;
  if (hold && measuredTokens < ceiling) {
    return `${head}A running agent (${hold.agent} on ${hold.taskId}, run ${withoutOwnAgentId(hold.runId)}) reported usage that brought this board to ${hold.observedTokens} tokens, past your start brake of ${hold.ceiling} tokens. That agent was warned, not stopped. New runs stay paused until you raise the start brake above ${hold.ceiling} in ${START_BRAKE_SETTING_PATH}.${floorNote}`;
  }
  return `${head}Recorded usage is ${measuredTokens} tokens (a lower bound), which meets or passes your start brake of ${ceiling} tokens (over by ${overBy}).${floorNote} To start it, raise or turn off the start brake in ${START_BRAKE_SETTING_PATH}, then start the run again.`;
}
