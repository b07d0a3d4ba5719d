import { judgeRecord } from "../../../common/board/recordVerdict.js";
import { eventPathOf } from "../../record/headRecords.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { checkOfBoard } from "../readModel/replacedRecord.js";
import { resolveChainAcceptGate } from "./acceptGate.js";

/** What the record shows as verified, in the form that an evidence pack contains. */
export interface VerifyAttestation {
  computedAt: string;
  source: "tavrin-event-chain";
  chainValid: boolean;
  /** The board has no record yet, so an invalid chain doesn't mean damage. */
  chainNotBegun?: true;
  /** The entries verify, but those of some started tasks aren't among them. */
  chainLacksStartedTasks?: true;
  /** In the order in which they were requested. */
  lanes: AttestedLane[];
  /** The number of verifications for tasks that aren't among the listed lanes. */
  unlistedVerifyRecordCount: number;
  /** How many lanes the export left out. */
  truncatedLaneCount?: number;
}

interface AttestedLane {
  agentId: string;
  taskId: string;
  state: "passed" | "not_verified";
  detail: string;
  workspace: string | null;
  recordId: string | null;
  recordAt: string | null;
}

/**
 * Asks the accept gate about each lane, so that an exported pack never disagrees with the accept
 * button. Fails if any agent isn't in the board's agent list.
 */
export async function computeVerifyAttestation(
  boardFolderPath: string,
  lanes: readonly Pick<AttestedLane, "agentId" | "taskId">[],
): Promise<VerifyAttestation> {
  const computedAt = new Date().toISOString();
  const eventPath = eventPathOf(boardFolderPath);
  const walked = await walkWithSecondLook(eventPath).catch(() => undefined);
  const verdict = walked && judgeRecord(await checkOfBoard(boardFolderPath, walked)).kind;

  const attested: AttestedLane[] = [];
  for (const { agentId, taskId } of lanes) {
    const gate = await resolveChainAcceptGate(boardFolderPath, taskId, {
      agentId,
      walk: async (path) => walked ?? (await walkWithSecondLook(path)),
    });
    attested.push({
      agentId,
      taskId,
      state: gate.green ? "passed" : "not_verified",
      detail: gate.green
        ? "committed checks passed in the dispatched sandbox; exam matches the dispatch pin"
        : gate.reason,
      workspace: gate.green ? gate.workspace : null,
      recordId: (gate.green && gate.recordId) || null,
      recordAt: (gate.green && gate.recordAt) || null,
    });
  }

  const listed = new Set(lanes.map(({ taskId }) => taskId));
  const trusted = verdict === "valid" || verdict === "unrecorded" ? walked?.chained : undefined;
  const unlisted = (trusted ?? []).filter(
    ({ type, taskId }) => type === "verify" && typeof taskId === "string" && !listed.has(taskId),
  );
  return {
    computedAt,
    source: "tavrin-event-chain",
    chainValid: verdict === "valid",
    ...(verdict === "nothing" && { chainNotBegun: true }),
    ...(verdict === "unrecorded" && { chainLacksStartedTasks: true }),
    lanes: attested,
    unlistedVerifyRecordCount: unlisted.length,
  };
}
