import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type {
  GauntletLane,
  GauntletOperatorVerified,
  GauntletProjection,
  GauntletRecord,
  GauntletRoundOpened,
  GauntletVerdict,
} from "../../../common/board/laneReviews.js";
import { type AnchoredEventChainWalk, walkAnchoredEventChain } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { gauntletFromTrustedRecord } from "./reviewRecords.js";

interface GauntletEvaluation {
  /** False once a single record is invalid. Then no review of the board counts. */
  valid: boolean;
  /** By lane id, in the order in which they first occur. */
  lanes: Map<string, GauntletLane>;
  records: GauntletRecord[];
}

/**
 * The review rounds of every lane, from the whole record, so that old verdicts count too. The
 * result is shared, so don't change it.
 */
export const evaluateGauntletRounds = rememberedWithWalk(
  (chained: readonly BoardEventRecord[]): GauntletEvaluation => {
    const lanes = new Map<string, GauntletLane>();
    const records: GauntletRecord[] = [];
    const ids = new Set<string>();
    let valid = true;
    chained.forEach((raw, index) => {
      if (raw.type !== "operator_gauntlet") return;
      const record = valid && gauntletFromTrustedRecord(raw, index + 1);
      if (!record || ids.has(record.id)) {
        valid = false;
        return;
      }
      ids.add(record.id);
      records.push(record);
      valid = applyRound(record, lanes);
    });
    return { valid, lanes, records };
  },
);

function applyRound(record: GauntletRecord, lanes: Map<string, GauntletLane>): boolean {
  switch (record.action) {
    case "gauntlet_round_opened":
      return openRound(record, lanes);
    case "gauntlet_verdict":
      return answerRound(record, lanes.get(record.laneId));
    case "gauntlet_operator_verified":
      return confirmVerdict(record, lanes.get(record.laneId));
  }
}

/**
 * A round can begin only after the previous one has its verdict, so that a bad verdict can't be
 * replaced quietly.
 */
function openRound(record: GauntletRoundOpened, lanes: Map<string, GauntletLane>): boolean {
  const { taskId, laneId, agent, packetPath, round } = record;
  const lane = lanes.get(laneId) ?? { taskId, laneId, agent, packetPath, rounds: [] };
  lanes.set(laneId, lane);
  const last = lane.rounds.at(-1);
  if (
    taskId !== lane.taskId ||
    agent !== lane.agent ||
    packetPath !== lane.packetPath ||
    round !== lane.rounds.length + 1 ||
    (last && !last.verdict)
  ) {
    return false;
  }
  lane.rounds.push({ round, opened: record });
  return true;
}

function answerRound(record: GauntletVerdict, lane: GauntletLane | undefined): boolean {
  const last = lane?.rounds.at(-1);
  if (!last || last.verdict || last.opened.id !== record.roundRecordId) return false;
  if (!isSameReview(record, last.opened)) return false;
  last.verdict = record;
  return true;
}

function confirmVerdict(record: GauntletOperatorVerified, lane: GauntletLane | undefined): boolean {
  const round = lane?.rounds.find(({ verdict }) => verdict?.id === record.verdictRecordId);
  if (!round?.verdict || round.operatorVerified) return false;
  if (!isSameReview(record, round.verdict)) return false;
  round.operatorVerified = record;
  return true;
}

/** A verdict applies only to the commit and adversary that it names. */
function isSameReview(a: GauntletRecord, b: GauntletRecord): boolean {
  return a.round === b.round && a.adversary === b.adversary && a.reviewedHead === b.reviewedHead;
}

/** Takes no lock and never rejects. */
export async function gauntletFromEventPath(eventPath: string): Promise<GauntletProjection> {
  try {
    return gauntletFromWalk(await walkAnchoredEventChain(eventPath));
  } catch {
    return unverifiable();
  }
}

export function gauntletFromWalk(walk: AnchoredEventChainWalk): GauntletProjection {
  if (!walk.anchorValid) return unverifiable();
  const { valid, lanes, records } = evaluateGauntletRounds(walk.chained);
  return valid ? { integrity: "verified", lanes, records } : unverifiable();
}

function unverifiable(): GauntletProjection {
  return { integrity: "unverifiable", lanes: new Map(), records: [] };
}
