import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { DispatchMode } from "../../../common/board/dispatch.js";
import type {
  GAUNTLET_REVIEW_POLICY,
  GAUNTLET_REVIEW_POLICY_NONE,
} from "../../../common/board/laneReviews.js";
import { type LaneTarget, laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import { addTo } from "../../../common/lib/groups.js";
import { membersOf, textOrEmpty } from "../../../common/lib/json.js";
import type { DispatchPin } from "../../copies/dispatchPin.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { isAgentId, isCanonicalTaskId, isOneLine, textFields } from "./fields.js";

/**
 * The record of one dispatch. It begins a new assignment of the lane, on which all later checks are
 * based.
 */
export interface DispatchRecord {
  id: string;
  type: "dispatch";
  taskId: string;
  title: string;
  /** The packet's State after the dispatch. */
  state: StateRead;
  /** The agent's id; missing in older records. */
  agentId: string;
  /** The agent's name as shown to the operator. */
  agent: string;
  mode: DispatchMode;
  inboxPath: string;
  handoffPath: string;
  packetPath: string;
  /** Present only when this dispatch began the task. */
  startedFrom?: StateRead;
  note?: string;
  revisionReason?: string;
  /**
   * Everything that was pending for the lane, in the order of the record. Absent when there was
   * nothing.
   */
  steeringRecordIds?: string[];
  regroundRecordIds?: string[];
  /** Always present: a dispatch that could leave it out would be a way around a review. */
  reviewPolicy: typeof GAUNTLET_REVIEW_POLICY | typeof GAUNTLET_REVIEW_POLICY_NONE;
  adversary?: string;
  /** What the operator said until then is in the instructions. */
  wordsAt?: string | undefined;
  at: string;
  /** Present only with a copy of the repository. */
  pin?: DispatchPin;
}

/** Members stand in the order in which they are written. */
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
    wordsAt: fields.wordsAt,
    at: fields.at,
    pin: fields.pin,
  };
}

/** A dispatch as lanes see it. `agent` is the agent's id, or its name in an older record. */
export interface ProjectedDispatch extends LaneTarget {
  id: string;
  at: string;
  chainPosition: number;
}

/** The dispatches of each task, oldest first. `records` are the validated ones. */
export const dispatchesByTask = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<string, readonly BoardEventRecord[]> => {
    const tasks = new Map<string, BoardEventRecord[]>();
    for (const record of records) {
      const { type, taskId } = record;
      if (type === "dispatch" && typeof taskId === "string") addTo(tasks, taskId, record);
    }
    return tasks;
  },
);

/** The last dispatch of a task to this agent or, if none is named, to anybody. */
export function newestDispatch(
  records: readonly BoardEventRecord[],
  taskId: string,
  agentId: string | undefined,
): BoardEventRecord | undefined {
  return dispatchesByTask(records)
    .get(taskId)
    ?.findLast((record) => agentId === undefined || dispatchedAgent(record) === agentId);
}

/**
 * The copies in which an agent was given a task, newest first. A record that doesn't verify gives
 * none; whoever asks then refuses elsewhere.
 */
export function copiesOf(
  walk: AnchoredEventChainWalk | undefined,
  taskId: string,
  agentId: string,
): string[] {
  if (!walk?.anchorValid) return [];
  const dispatches = dispatchesByTask(walk.chained).get(taskId) ?? [];
  return dispatches.toReversed().flatMap((record) => {
    const copy = membersOf(record.pin).sandboxWorkspace;
    return dispatchedAgent(record) === agentId && typeof copy === "string" ? [copy] : [];
  });
}

/** The agent to which a dispatch was sent: its id or, for older records, its slug. */
export function dispatchedAgent({ agentId, agent }: BoardEventRecord): string {
  if (typeof agentId === "string") return agentId;
  return safeAgentSlug(textOrEmpty(agent));
}

/**
 * The agent that determines the dispatch's lane. If the record has an id but it is invalid, the
 * name isn't used in its place.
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
