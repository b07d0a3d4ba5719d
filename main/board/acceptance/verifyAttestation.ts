import { pathPresent } from "../../platform/wholeFiles.js";
import { eventPathOf } from "../../record/headRecords.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { resolveChainAcceptGate } from "./acceptGate.js";

/** What the record shows as verified, as an evidence pack states it. */
export interface VerifyAttestation {
  computedAt: string;
  source: "tavrin-event-chain";
  chainValid: boolean;
  /** Nothing was ever recorded on the board, so nothing is broken either. */
  chainNotBegun?: true;
  /** In the order in which they were asked for. */
  lanes: AttestedLane[];
  /** Verifications of tasks that no listed lane is about. */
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
 * Asks the accept gate about each lane, so that an exported pack and the accept button can't
 * disagree. An agent that the board doesn't know fails the whole answer.
 */
export async function computeVerifyAttestation(
  boardFolderPath: string,
  lanes: readonly Pick<AttestedLane, "agentId" | "taskId">[],
): Promise<VerifyAttestation> {
  const computedAt = new Date().toISOString();
  const eventPath = eventPathOf(boardFolderPath);
  const hasLog = await pathPresent(eventPath);
  const walked = await walkWithSecondLook(eventPath).catch(() => undefined);
  const whole = walked?.valid && walked.anchorValid ? walked.chained : undefined;
  const trusted = hasLog ? whole : undefined;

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
  const unlisted = (trusted ?? []).filter(
    ({ type, taskId }) => type === "verify" && typeof taskId === "string" && !listed.has(taskId),
  );
  return {
    computedAt,
    source: "tavrin-event-chain",
    chainValid: trusted !== undefined,
    // Where only the log is gone, the head records still tell of it.
    ...(!hasLog && whole && { chainNotBegun: true }),
    lanes: attested,
    unlistedVerifyRecordCount: unlisted.length,
  };
}
