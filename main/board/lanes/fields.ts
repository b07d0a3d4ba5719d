import { randomBytes } from "node:crypto";
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  type ChainPlace,
  type LaneTarget,
  laneControlId,
  OPERATOR_TEXT_MAX,
  safeAgentSlug,
} from "../../../common/board/lanes.js";
import { TASK_ID_RE } from "../../../common/board/packet/packet.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { compactTimestamp } from "../../platform/times.js";

/**
 * Checks that the lane records share. A value must already be in its clean form and is never
 * cleaned here, so that no record can be read in two ways.
 */

/** A record before it has its place on the chain. */
export type Unchained<Validated extends ChainPlace> = Omit<Validated, keyof ChainPlace>;

/** The named members, or undefined unless all of them are strings. */
export function textFields<Key extends string>(
  record: JsonObject,
  ...keys: Key[]
): Record<Key, string> | undefined {
  const fields: Partial<Record<Key, string>> = {};
  for (const key of keys) {
    const value = record[key];
    if (typeof value !== "string") return undefined;
    fields[key] = value;
  }
  return hasAll(fields, keys) ? fields : undefined;
}

function hasAll<Key extends string>(
  fields: Partial<Record<Key, string>>,
  keys: Key[],
): fields is Record<Key, string> {
  return keys.every((key) => fields[key] !== undefined);
}

export function isBlank(text: string): boolean {
  return text.trim() === "";
}

export function isOneLine(text: string): boolean {
  return text !== "" && singleLine(text) === text;
}

/** Whether the text has the form of an agent's id. */
export function isAgentId(text: string): boolean {
  return isOneLine(text) && safeAgentSlug(text) === text;
}

export function isCanonicalTaskId(taskId: string): boolean {
  return canonicalTaskId(taskId) === taskId && TASK_ID_RE.test(taskId);
}

export function canonicalTaskId(taskId: string): string {
  return singleLine(taskId).toUpperCase();
}

/** Whether the text can be a note or reason of the operator. */
export function isOperatorText(text: string): boolean {
  return !isBlank(text) && text.length <= OPERATOR_TEXT_MAX;
}

/** Whether the members name one lane exactly and agree with each other. */
export function isLaneTarget({ laneId, taskId, agent, packetPath }: LaneTarget): boolean {
  return (
    isCanonicalTaskId(taskId) &&
    isOneLine(agent) &&
    laneId === laneControlId(taskId, agent) &&
    path.isAbsolute(packetPath)
  );
}

export function laneTarget(taskId: string, agent: string, packetPath: string): LaneTarget {
  return { laneId: laneControlId(taskId, agent), taskId, agent, packetPath };
}

export function chainPlaceOf(record: BoardEventRecord, chainPosition: number): ChainPlace {
  const { chainHash, chainPrev } = record;
  return { chainHash, chainPrev, chainPosition };
}

/** A new id that contains the current time. */
export function newRecordId(kind: string, taskId: string, at: Date): string {
  return `${kind}-${compactTimestamp(at)}-${randomBytes(3).toString("hex")}-${taskId}`;
}
