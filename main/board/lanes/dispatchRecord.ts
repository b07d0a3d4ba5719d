import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { DispatchMode } from "../../../common/board/dispatch.js";
import type {
  GAUNTLET_REVIEW_POLICY,
  GAUNTLET_REVIEW_POLICY_NONE,
} from "../../../common/board/laneReviews.js";
import { type LaneTarget, laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { DispatchPin } from "../../verify/dispatchPin.js";
import { isAgentId, isCanonicalTaskId, isOneLine, textFields } from "./fields.js";

/** The record of one dispatch. It is the lane's new assignment, and every later gate goes by it. */
export interface DispatchRecord {
  id: string;
  type: "dispatch";
  taskId: string;
  title: string;
  /** The packet's State after the dispatch. */
  state: StateRead;
  /** The registry id; older records lack it. */
  agentId: string;
  /** The display label. */
  agent: string;
  mode: DispatchMode;
  inboxPath: string;
  handoffPath: string;
  packetPath: string;
  /** Only when this dispatch started the task. */
  startedFrom?: StateRead;
  note?: string;
  revisionReason?: string;
  /** All that was pending for the lane, in chain order; absent when nothing was. */
  steeringRecordIds?: string[];
  regroundRecordIds?: string[];
  /** Always stated: a dispatch that says nothing would be a way around a review. */
  reviewPolicy: typeof GAUNTLET_REVIEW_POLICY | typeof GAUNTLET_REVIEW_POLICY_NONE;
  adversary?: string;
  at: string;
  /** Only with a copy of the repository. */
  pin?: DispatchPin;
}

/** The members in their written order. */
export function dispatchRecord(fields: Omit<DispatchRecord, "type">): DispatchRecord {
  const listed = (ids: string[] | undefined) => (ids?.length ? ids : undefined);
  return {
    id: fields.id,
    type: "dispatch",
    taskId: fields.taskId,
    title: fields.title,
    state: fields.state,
    agentId: fields.agentId,
    agent: fields.agent,
    mode: fields.mode,
    inboxPath: fields.inboxPath,
    handoffPath: fields.handoffPath,
    packetPath: fields.packetPath,
    startedFrom: fields.startedFrom,
    note: fields.note,
    revisionReason: fields.revisionReason,
    steeringRecordIds: listed(fields.steeringRecordIds),
    regroundRecordIds: listed(fields.regroundRecordIds),
    reviewPolicy: fields.reviewPolicy,
    adversary: fields.adversary,
    at: fields.at,
    pin: fields.pin,
  };
}

/** A dispatch as the lanes see it. `agent` is the registry id, or the label of an older record. */
export interface ProjectedDispatch extends LaneTarget {
  id: string;
  at: string;
  chainPosition: number;
}

/** The agent that a dispatch was sent to, as a registry id or, for older records, as a slug. */
export function dispatchedAgent({ agentId, agent }: BoardEventRecord): string {
  if (typeof agentId === "string") return agentId;
  return safeAgentSlug(typeof agent === "string" ? agent : "");
}

/**
 * The agent that a dispatch names for its lane. A registry id that is there but malformed never falls
 * back to the display label.
 */
export function dispatchLaneAgentId(record: BoardEventRecord): string | undefined {
  const { agent, agentId } = record;
  if (typeof agent !== "string" || !isOneLine(agent)) return undefined;
  if (!("agentId" in record)) return agent;
  return typeof agentId === "string" && isAgentId(agentId) ? agentId : undefined;
}

export function dispatchFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): ProjectedDispatch | undefined {
  const fields = textFields(record, "id", "taskId", "packetPath", "at");
  const agent = dispatchLaneAgentId(record);
  if (
    !fields ||
    agent === undefined ||
    !isCanonicalTaskId(fields.taskId) ||
    !path.isAbsolute(fields.packetPath)
  ) {
    return undefined;
  }
  return { ...fields, laneId: laneControlId(fields.taskId, agent), agent, chainPosition };
}
