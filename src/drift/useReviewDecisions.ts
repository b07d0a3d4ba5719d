/*
 * Gathers what the review of a lane's return shows beside the recorded decisions. The lane's board
 * snapshot gives the return on record, which leads to the referee's result and the time of the
 * dispatch before it. Both go into the labels, together with the decisions and the report text.
 */
import { useMemo } from "react";
import type { PacketRecord, SignalRecord } from "../board/packetRecord.js";
import { dispatchBefore, latestLaneReturn } from "../lanes/laneRecords.js";
import type { ReturnedLane } from "../lanes/useLaneDiff.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import {
  hasReadAll,
  labelReviewDecisions,
  refereeForReturn,
  refereeLineOf,
  reviewDecisionsOf,
} from "./decisionReview.js";
import { refereeTargetOf } from "./referee/refereeOnRequest.js";
import { joinReportParts } from "./reportText.js";
import { isTestableDecision } from "./textCheck/ruledOut.js";

interface ReviewedReturn {
  lane: ReturnedLane;
  packet: PacketRecord;
  project: ProjectRecord | undefined;
  signal: SignalRecord | null;
  reportBody: string | null;
}

/** Compares a lane's return with the recorded decisions, and again when either changes. */
export function useReviewDecisions({ lane, packet, project, signal, reportBody }: ReviewedReturn) {
  const { ops, taskId, agentId } = lane;
  // Undefined without a project or canon; reviewDecisionsOf then gets an empty list and the
  // packet's markdown.
  const recorded = project?.canon?.decisions;
  const returnBody = joinReportParts(signal, reportBody);
  const onRecord = ops && agentId ? latestLaneReturn(ops, taskId, agentId) : undefined;
  const referees = ops?.autoReferees;
  const instructedAt = ops && onRecord ? dispatchBefore(ops, onRecord)?.at : undefined;
  // The empty list is made inside the memo: as a dependency, a new one on each render would defeat
  // it.
  const reviewed = useMemo(
    () => reviewDecisionsOf(recorded ?? [], packet.rawMarkdown),
    [recorded, packet.rawMarkdown],
  );
  const referee = useMemo(() => refereeForReturn(referees ?? [], onRecord), [referees, onRecord]);
  const { decisions, source } = reviewed;
  // The testable count and the referee target use the decisions as they were before labelling.
  return {
    decisions: useMemo(
      () => labelReviewDecisions({ decisions, returnBody, referee, instructedAt }),
      [decisions, returnBody, referee, instructedAt],
    ),
    source,
    testable: decisions.filter(isTestableDecision).length,
    referee,
    refereeLine: refereeLineOf(referee),
    isRefereed: hasReadAll(referee, decisions),
    refereeTarget: refereeTargetOf(lane, onRecord?.eventId, decisions, returnBody, ops?.agents),
  };
}
