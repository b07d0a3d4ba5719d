import type {
  DisputeRecord,
  OperatorOverride,
  ResolutionRecord,
} from "../../common/authority/authority.js";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { type JsonObject, textOrEmpty } from "../../common/lib/json.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { sha256 } from "../platform/sha256.js";
import type { AnchoredEventChainWalk } from "../record/headRecords.js";
import { rememberedWithWalk } from "../record/walkMemory.js";
import { questionHash, resolutionHash } from "./disputeVerdict.js";

/**
 * Anybody can change the files of disputes, resolutions and rulings. So they count only as the
 * board's record has them.
 */

interface ProvenDecisions {
  /** `stored` is what the dispute's file says. */
  hasDispute(dispute: DisputeRecord, stored: JsonObject): boolean;
  hasResolution(resolution: ResolutionRecord): boolean;
  hasRuling(ruling: OperatorOverride): boolean;
  /** Whether the operator has ruled on the question with this hash. */
  isRuledOn(questionHash: string): boolean;
}

/** A record that doesn't verify proves nothing. */
export function provenDecisions({ anchorValid, chained }: AnchoredEventChainWalk): ProvenDecisions {
  return decisionsIn(anchorValid ? chained : []);
}

const decisionsIn = rememberedWithWalk((records: readonly BoardEventRecord[]): ProvenDecisions => {
  const disputes = new Map<unknown, BoardEventRecord>();
  const resolutions = new Map<unknown, BoardEventRecord>();
  const rulings = new Map<unknown, BoardEventRecord>();
  const newestRulings = new Map<unknown, BoardEventRecord>();
  for (const record of records) {
    if (record.type === "dispute_filed") disputes.set(record.disputeId, record);
    if (record.type === "resolution_recorded") resolutions.set(record.resolutionId, record);
    if (record.type !== "operator_override_filed") continue;
    rulings.set(record.overrideId, record);
    newestRulings.set(record.questionHash, record);
  }
  return {
    hasDispute(dispute, stored) {
      const record = disputes.get(dispute.id);
      return (
        record?.taskId === dispute.taskId &&
        withoutSecrets(textOrEmpty(record.question)) === dispute.question &&
        record.filedBy === dispute.filedBy &&
        record.at === dispute.filedAt &&
        // Earlier versions didn't record the positions.
        (record.contentHash === undefined || record.contentHash === contentHash(stored))
      );
    },
    hasResolution(resolution) {
      const record = resolutions.get(resolution.id);
      return (
        record?.hash === resolution.hash &&
        resolution.hash === resolutionHash(resolution) &&
        isHashOf(resolution.questionHash, resolution.question, resolution.disputeId)
      );
    },
    isRuledOn: (hash) => newestRulings.has(hash),
    hasRuling(ruling) {
      const record = rulings.get(ruling.id);
      const newest = newestRulings.get(ruling.questionHash);
      return (
        record?.questionHash === ruling.questionHash &&
        record.at === ruling.at &&
        isHashOf(ruling.questionHash, ruling.question, ruling.disputeId ?? ruling.id) &&
        // Earlier versions recorded neither the words nor, when two filed at once, their order.
        (record.wordsHash === undefined || record.wordsHash === wordsHash(ruling)) &&
        (newest === record || newest?.wordsHash === undefined)
      );
    },
  };
});

/**
 * Earlier versions gave all questions that read alike the same hash. With such a hash, a decision is
 * on the record, but settles no other dispute from whose question a secret was removed.
 */
function isHashOf(hash: string, question: string, disputeId: string): boolean {
  return hash === questionHash(question, disputeId) || hash === questionHash(question);
}

/** Covers everything that a dispute's file says. */
export function contentHash(stored: object): string {
  return sha256(JSON.stringify(stored));
}

/** Covers a ruling's words as they are stored. */
export function wordsHash({ question, verdict }: OperatorOverride): string {
  return sha256(JSON.stringify({ question, verdict }));
}
