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
import { singleLine } from "../../../common/board/signalText.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { compactTimestamp } from "../../platform/times.js";

/**
 * The tests that lane records share. A validator never cleans a value, it compares the value with
 * its clean form: a record that any reader could take in two ways is not trusted at all.
 */

/** A record as it is written, before the chain gives it its place. */
export type Unchained<Validated extends ChainPlace> = Omit<Validated, keyof ChainPlace>;

/** The named members, when every one of them is text. */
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

/** An agent as a registry id. */
export function isAgentId(text: string): boolean {
  return isOneLine(text) && safeAgentSlug(text) === text;
}

export function isCanonicalTaskId(taskId: string): boolean {
  return canonicalTaskId(taskId) === taskId && TASK_ID_RE.test(taskId);
}

export function canonicalTaskId(taskId: string): string {
  return singleLine(taskId).toUpperCase();
}

/** A note or reason of the operator. */
export function isOperatorText(text: string): boolean {
  return !isBlank(text) && text.length <= OPERATOR_TEXT_MAX;
}

/** One agent's lane of one task, named without any doubt. */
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

/** The id of a record that is written at this moment. */
export function newRecordId(kind: string, taskId: string, at: Date): string {
  return `${kind}-${compactTimestamp(at)}-${randomBytes(3).toString("hex")}-${taskId}`;
}
