import { existsSync } from "node:fs";
import type { RunStartInput } from "../../common/runs/runs.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { attributeOwnChild, type OwnChildRecord } from "./ownChildren.js";
import { readProcessInventory } from "./processInventory.js";
import { runLogPath } from "./runFolders.js";
import { activeRuns, runLaneName } from "./runRecords.js";

let startupChildren: readonly OwnChildRecord[] = [];

/**
 * The run processes of earlier starts of the application, read before anything is swept away and
 * kept for as long as this one runs.
 */
export function startupOwnChildren(): readonly OwnChildRecord[] {
  return startupChildren;
}

export function holdStartupOwnChildren(children: readonly OwnChildRecord[]): void {
  startupChildren = children;
}

/**
 * An agent that the operator kept running at an earlier quit still works in its lane's copy, and
 * nothing in memory says so. The process table is read only when there is such an agent.
 */
export async function refuseIfKeptAgentRuns(start: RunStartInput): Promise<void> {
  const { boardFolderPath, taskId, agent } = start;
  const laneName = runLaneName(taskId, agent).toLowerCase();
  const candidates = startupChildren.filter(
    ({ runId, pid }) =>
      !activeRuns.has(runId) &&
      // Before it stand the time and the random part.
      runId.split("-").slice(2).join("-").toLowerCase() === laneName &&
      existsSync(runLogPath(boardFolderPath, runId)) &&
      isProcessAlive(pid),
  );
  if (candidates.length === 0) return;
  const inventory = await readProcessInventory();
  for (const record of candidates) {
    const sample = inventory.samples.find(({ pid }) => pid === record.pid);
    // It is alive. Without a process table nothing says that somebody else got its id since.
    const isKept = sample ? attributeOwnChild(record, sample, inventory).ours : !inventory.ok;
    if (isKept) {
      throw new Error(
        `start refused: ${taskId} → ${agent} is still running from before Ostrand was closed (${record.runId}, pid ${record.pid}). Stop it or wait for it to finish.`,
      );
    }
  }
}
