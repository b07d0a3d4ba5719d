/**
 * Starts an agent in two steps, so that no tokens are used before the operator has seen what was
 * prepared. Each step checks again what may have changed, and throws the reason if it can't
 * continue.
 */
import type { AgentProfile } from "../../common/agents/agents.js";
import type { DispatchResult } from "../../common/board/dispatch.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { refusalOf } from "../../common/lib/refusals.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { laneSignInGate } from "../agents/agentSignIn.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { checkBoundary } from "../boundaries/checkBoundary.js";
import { pathName } from "../lib/pathName.js";
import { runFailureReason } from "../runs/runOutcome.js";
import type { dispatchPacket } from "./guardedDispatch.js";

type RunBridge = Pick<TavrinBridge, "probeAgentAuth" | "startAgentRun">;

/** A task that was sent to an agent but hasn't been run yet. */
export interface PreparedHandoff {
  result: DispatchResult;
  /** The isolated copy. */
  workspace: string;
  taskId: string;
  agentId: string;
  boardFolderPath: string;
}

interface PrepareRequest {
  packet: PacketRecord;
  agentId: string;
  boardFolderPath: string;
  repoPath: string | null;
  bridge: RunBridge;
  dispatch: typeof dispatchPacket;
  /** Called before each request. If it returns false, nothing more is started. */
  continueScheduling?: () => boolean;
}

export async function prepareIsolatedHandoff(request: PrepareRequest): Promise<PreparedHandoff> {
  const { packet, agentId, boardFolderPath, repoPath, bridge, dispatch } = request;
  if (!repoPath) {
    throw new Error(
      "Choose a repository before starting an agent here — agents work in an isolated copy of it.",
    );
  }
  await refuseWithoutSignIn(bridge, agentId, repoPath);
  if (request.continueScheduling?.() === false) {
    throw new Error("Scheduling stopped before dispatch.");
  }
  const result = await dispatch({
    filePath: packet.filePath,
    taskId: packet.id,
    agent: agentId,
    agentId,
    mode: "execute",
    ...(packet.fileHash !== null && { expectedHash: packet.fileHash }),
    place: { sandboxRepoPath: repoPath },
  }).catch((error: unknown) => {
    const refusal = refusalOf(error);
    throw refusal?.code === "WORKSPACE_NOT_MADE"
      ? new Error(
          `Ostrand couldn’t make the isolated copy of ${pathName(repoPath)}: ${refusal.detail}`,
        )
      : error;
  });
  const workspace = result.sandbox?.workspace;
  if (!result.inboxPath || !result.filePath || !workspace) {
    throw new Error(
      "Dispatch did not confirm both an exact handoff and an isolated workspace. The agent was not started.",
    );
  }
  return { result, workspace, taskId: packet.id, agentId, boardFolderPath };
}

interface StartRequest {
  boardFolderPath: string;
  bridge: RunBridge;
  continueScheduling?: () => boolean;
}

export async function startPreparedRun(
  { result, workspace, taskId, agentId, boardFolderPath }: PreparedHandoff,
  { boardFolderPath: openBoard, bridge, continueScheduling }: StartRequest,
): Promise<RunRecord> {
  if (openBoard !== boardFolderPath) {
    throw new Error("The prepared handoff belongs to another board.");
  }
  await refuseWithoutSignIn(bridge, agentId, workspace);
  const boundary = await checkBoundary({
    kind: "supervised-run",
    agent: agentId,
    agentLabel: agentId,
  });
  if (!boundary.allowed) throw new Error(boundary.message);
  if (continueScheduling?.() === false) {
    throw new Error("Scheduling stopped before the run request.");
  }
  const run = await bridge.startAgentRun({
    boardFolderPath,
    taskId,
    agent: agentId,
    mode: "execute",
    packetPath: result.filePath,
    handoffPath: result.inboxPath,
    workspace,
  });
  if (!run.runId || run.taskId !== taskId || run.agent !== agentId) {
    throw new Error(
      "The supervisor did not confirm the requested run. Check existing runs before retrying.",
    );
  }
  return requireStarted(run);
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

/**
 * The agent's sign-in is checked for its folder, because settings in that folder can provide it.
 */
async function refuseWithoutSignIn(
  bridge: RunBridge,
  agentId: string,
  folder: string,
): Promise<void> {
  const probes = await bridge.probeAgentAuth(folder).catch(() => null);
  const gate = laneSignInGate(agentId, probes);
  if (!gate.allow) throw new Error(gate.refusalMessage);
}

export function nonHumanAgents(agents: readonly AgentProfile[]): AgentProfile[] {
  return agents.filter(({ kind }) => kind !== "human");
}

export function agentRunModeLabel({ hasManagedRun }: Pick<AgentProfile, "hasManagedRun">): string {
  return hasManagedRun ? "Supervised run" : "Handoff only";
}

/** For an agent that Ostrand can't run itself. */
export function handoffInstructionsText(inboxPath: string, workspace: string): string {
  return `Work in the isolated workspace at ${workspace}. Read and follow the exact task handoff at ${inboxPath}. Return through the instructions in that handoff. Do not treat process exit as approval.`;
}
