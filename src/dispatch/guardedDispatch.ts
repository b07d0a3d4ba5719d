import { profileForAgent } from "../../common/agents/agentVendors.js";
import type { DispatchResult } from "../../common/board/dispatch.js";
import type { DispatchVerdict, WendrelBundle } from "../../common/board/evidenceLinks.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { screenDispatchContent } from "../board/enforceClient.js";
import { eventChainDispatchRefusal } from "../board/eventChainProblem.js";
import { type EvidenceKeeper, returnWatermark } from "../board/evidenceLinks.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { boardClient } from "../board/useBoard.js";
import { assembleAndInject, type ContextBundle } from "../board/wendrelClient.js";
import { checkBoundary } from "../boundaries/checkBoundary.js";
import { laneHoldState } from "../lanes/laneHold.js";
import { type DispatchBridge, dispatchTask, type TaskDispatch } from "./dispatchTask.js";

/** The client adds the board folder itself. */
export type GuardedDispatchRequest = Omit<TaskDispatch, "boardFolderPath" | "wendrelBundle">;

interface DispatchedBoard {
  folderPath: string;
  packetsById: ReadonlyMap<string, PacketRecord>;
  evidence: EvidenceKeeper;
}

/**
 * Sends a task of the open board to an agent, and then reads the board again. Asks the operator
 * first if his rules require it.
 */
export async function dispatchPacket(request: GuardedDispatchRequest): Promise<DispatchResult> {
  return await boardClient.write((bridge, folderPath, evidence) => {
    const { packetsById } = boardClient.getState();
    return guardedDispatch(bridge, { folderPath, packetsById, evidence }, request);
  });
}

/** Checks a task's text with the evidence service again. Null without that service. */
export async function screenAndRecordDispatchVerdict(
  taskId: string,
): Promise<DispatchVerdict | null> {
  const evidence = boardClient.evidence();
  if (!evidence) return null;
  return await screenAndRecord(evidence, taskId, boardClient.getState().packetsById.get(taskId));
}

/**
 * Sends a task to an agent, unless its lane is held or the operator's rules forbid it. Each refusal
 * is thrown as an error, and then nothing was written.
 */
export async function guardedDispatch(
  bridge: DispatchBridge,
  { folderPath, packetsById, evidence }: DispatchedBoard,
  request: GuardedDispatchRequest,
): Promise<DispatchResult> {
  const { taskId, agent: agentLabel } = request;
  // The lane may have been held since the page last read the board.
  const snapshot = await bridge.readOpsSnapshot(folderPath);
  // Lanes and rules use the agent's id. The label is only for display.
  const agentId = request.agentId || profileForAgent(agentLabel, snapshot.agents)?.id;
  refuseHeldLane(snapshot, taskId, agentId ?? agentLabel);
  const boundary = await checkBoundary({
    kind: "local-dispatch",
    agent: agentId,
    agentLabel,
    projectId: null,
  });
  if (!boundary.allowed) throw new Error(boundary.message);

  const packet = packetsById.get(taskId);
  const lastReturn = returnWatermark(packet?.lastSignal ?? null);
  const [injection] = await Promise.all([
    assembleAndInject({
      projectId: boardProjectId(folderPath),
      agentName: agentLabel,
      agentSurface: "corvane-desktop",
    }),
    screenAndRecord(evidence, taskId, packet),
  ]);
  const result = await dispatchTask(bridge, {
    ...request,
    boardFolderPath: folderPath,
    ...(injection && { wendrelBundle: wendrelBundle(injection.bundle, injection.link.scope) }),
  });
  if (injection) evidence.recordDispatch(taskId, injection.link, lastReturn);
  return result;
}

function refuseHeldLane(snapshot: OpsSnapshot, taskId: string, agent: string): void {
  const lane = laneHoldState(snapshot, taskId, agent);
  if (lane.kind === "unverifiable") {
    throw new Error(
      eventChainDispatchRefusal(snapshot) ??
        "Dispatch refused: lane-control state is UNVERIFIABLE. Repair or restore the event chain before dispatch.",
    );
  }
  if (lane.kind === "held") {
    const { laneId, level, chainPosition, reason } = lane.hold;
    throw new Error(
      `Dispatch refused: lane ${laneId} is HELD at ${level}, chain #${chainPosition ?? "?"} — ${endSentence(reason)} RELEASE with a typed reason before dispatch.`,
    );
  }
}

/** Checks the text that an agent would read. The result is shown and stops nothing. */
async function screenAndRecord(
  evidence: EvidenceKeeper,
  taskId: string,
  packet: PacketRecord | undefined,
) {
  const content = packet ? `${packet.id} — ${packet.title}\n\n${packet.bodyMarkdown}` : "";
  const verdict = await screenDispatchContent({ content });
  if (verdict) evidence.recordVerdict(taskId, verdict);
  return verdict;
}

/** The name of the board folder. */
function boardProjectId(folderPath: string): string {
  return folderPath.split(/[\\/]/).findLast((name) => name !== "") ?? "corvane";
}

function wendrelBundle(bundle: ContextBundle, scope: string): WendrelBundle {
  return {
    bundleHash: bundle.bundle_hash,
    scope,
    assembledAt: bundle.bundle_assembled_at,
    records: bundle.records.map((record) => ({
      id: record.id,
      recordType: record.record_type,
      sourceRef: record.source_ref,
      contentText: record.content_text,
      thisRecordHash: record.this_record_hash,
    })),
    truncated: bundle.truncated,
    note: bundle.note,
  };
}
