/*
 * Sends a task to an agent together with an evidence bundle, and links the two afterwards. The
 * board client's write supplies the bridge, the open folder and the evidence keeper. Assembling
 * the bundle and screening the text run side by side, and the dispatch waits for both. The keeper
 * then receives the link with the watermark taken at the beginning. Screening can also be asked
 * for alone, and goes through the same helper.
 */
import type { DispatchResult } from "../../common/board/dispatch.js";
import type { DispatchVerdict, WendrelBundle } from "../../common/board/evidenceLinks.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { screenDispatchContent } from "../board/enforceClient.js";
import { type EvidenceKeeper, returnWatermark } from "../board/evidenceLinks.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { boardClient } from "../board/useBoard.js";
import { assembleAndInject, type ContextBundle } from "../board/wendrelClient.js";
import { dispatchTask, type TaskDispatch } from "./dispatchTask.js";
import type { StartPermit } from "./mayStart.js";

/**
 * Callers can't pass a bundle, because it is assembled here for each dispatch.
 */
type ScreenedDispatch = Omit<TaskDispatch, "wendrelBundle">;

interface DispatchedBoard {
  packetsById: ReadonlyMap<string, PacketRecord>;
  evidence: EvidenceKeeper;
}

/** Sends a task of the open board to an agent, and then reads the board again. */
export async function dispatchPacket(
  permit: StartPermit<"handOver">,
  request: ScreenedDispatch,
): Promise<DispatchResult> {
  return await boardClient.write((bridge, folderPath, evidence) => {
    // The permit holds for one board only, and the folder is known only once this callback runs.
    // Throwing here comes before any screening or dispatch.
    if (folderPath !== permit.boardFolderPath) {
      throw new Error("Another board was opened meanwhile. Nothing was dispatched.");
    }
    const { packetsById } = boardClient.getState();
    return screenedDispatch(bridge, { packetsById, evidence }, permit, request);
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

/** Also lets the evidence service check the task's text and add what it knows. */
async function screenedDispatch(
  bridge: Pick<TavrinBridge, "dispatchPacket">,
  { packetsById, evidence }: DispatchedBoard,
  permit: StartPermit<"handOver">,
  request: ScreenedDispatch,
): Promise<DispatchResult> {
  const { taskId } = request;
  const packet = packetsById.get(taskId);
  // Read before the dispatch, so that a return the task already had isn't taken for an answer to
  // this one.
  const lastReturn = returnWatermark(packet?.lastSignal ?? null);
  // Only the injection is used below; the verdict reaches the keeper inside the helper. If either
  // promise rejects, the dispatch isn't reached.
  const [injection] = await Promise.all([
    assembleAndInject({
      projectId: boardProjectId(permit.boardFolderPath),
      agentName: permit.agentName,
      agentSurface: "corvane-desktop",
    }),
    screenAndRecord(evidence, taskId, packet),
  ]);
  const result = await dispatchTask(bridge, permit, {
    ...request,
    ...(injection && { wendrelBundle: wendrelBundle(injection.bundle, injection.link.scope) }),
  });
  // Follows the awaited dispatch, so one that throws leaves no link behind.
  if (injection) evidence.recordDispatch(taskId, injection.link, lastReturn);
  return result;
}

/** Checks the text that an agent would read. The result is shown and stops nothing. */
async function screenAndRecord(
  evidence: EvidenceKeeper,
  taskId: string,
  packet: PacketRecord | undefined,
) {
  // TASK-1 with the title "Fix login" gives "TASK-1 — Fix login", a blank line and then the body.
  const content = packet ? `${packet.id} — ${packet.title}\n\n${packet.bodyMarkdown}` : "";
  const verdict = await screenDispatchContent({ content });
  if (verdict) evidence.recordVerdict(taskId, verdict);
  return verdict;
}

/** The name of the board folder. */
function boardProjectId(folderPath: string): string {
  // Empty parts are skipped, so "/work/shop/" and "C:\work\shop" both give "shop". A bare "/" has
  // no named part and gives "corvane".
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
