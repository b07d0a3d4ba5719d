import type { DispatchResult } from "../../common/board/dispatch.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { runFailureReason } from "../runs/runOutcome.js";
import type { StartPermit } from "./mayStart.js";

/** What an agent got with the task, as its last dispatch wrote it. */
export interface Handoff {
  taskId: string;
  packetPath: string;
  /** The file with its instructions. */
  handoffPath: string;
  mode: string;
  /** Its isolated copy. */
  workspace: string | null;
}

export function handoffOf(
  taskId: string,
  { filePath, inboxPath, mode, sandbox }: DispatchResult,
): Handoff {
  const workspace = sandbox?.workspace ?? null;
  return { taskId, packetPath: filePath, handoffPath: inboxPath, mode, workspace };
}

/** Runs an agent on a task that was sent to it. All runs from the page use this function. */
export async function runAgent(
  bridge: Pick<TavrinBridge, "startAgentRun">,
  { boardFolderPath, agentId, agentName }: StartPermit<"run">,
  handoff: Handoff,
): Promise<RunRecord> {
  const agent = agentId ?? agentName;
  const run = await bridge.startAgentRun({ ...handoff, boardFolderPath, agent });
  if (!run.runId || run.taskId !== handoff.taskId || run.agent !== agent) {
    throw new Error(
      "The supervisor did not confirm the requested run. Check existing runs before retrying.",
    );
  }
  return run;
}

/**
 * A run that was stopped while it waited also returns its record, so the status must be checked.
 */
export function requireStarted(run: RunRecord): RunRecord {
  if (run.status === "killed" || run.status === "failed") {
    throw new Error(runFailureReason(run) ?? "The run ended before its start was confirmed.");
  }
  return run;
}
