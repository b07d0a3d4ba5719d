import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type { OthersOrder } from "../../../common/board/opsSnapshot.js";
import { addTo } from "../../../common/lib/groups.js";
import { textOrEmpty, textsIn } from "../../../common/lib/json.js";
import { isOwnOrder } from "../../record/ownOrders.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { textFields } from "../lanes/fields.js";
import { authorsOfReturns } from "../returns/returnAuthors.js";
import { finishedAt } from "./laneReturns.js";

/** The places of the orders that somebody else has recorded. `records` are the validated ones. */
export function placesOfOthers(
  boardFolderPath: string,
  records: readonly BoardEventRecord[],
): ReadonlySet<number> {
  const places = new Set<number>();
  records.forEach((record, index) => {
    if (!isOwnOrder(boardFolderPath, record)) places.add(index + 1);
  });
  return places;
}

/** Marks the entries that stand on these places. */
export function withOthersMarked<Entry extends { chainPosition?: number }>(
  entries: readonly Entry[],
  others: ReadonlySet<number>,
): Entry[] {
  return entries.map((entry) =>
    others.has(entry.chainPosition ?? 0) ? { ...entry, isOthers: true } : entry,
  );
}

/**
 * The steers, requests for changes and reasons for reassignments that agents would get if they were the
 * operator's. Left out is what was returned to their sender.
 */
export function othersOrdersOf(
  records: readonly BoardEventRecord[],
  others: ReadonlySet<number>,
): OthersOrder[] {
  const tasks = new Set<unknown>();
  for (const place of others) {
    const record = records[place - 1];
    if (record?.type !== "dispatch") tasks.add(record?.taskId);
  }
  if (tasks.size === 0) return [];
  /** Those that haven't gone out, by the record's own id. */
  const steers = new Map<string, OthersOrder>();
  /** With steers that have gone out. By lane, or by task if they name no agent. */
  const requests = new Map<string, OthersOrder[]>();
  /** The last one of each task. */
  const moves = new Map<string, OthersOrder>();
  /** The lanes whose agents got their instructions from this profile. */
  const own = new Set<string>();
  const authorsOf = authorsOfReturns();
  records.forEach((record, index) => {
    if (!tasks.has(record.taskId)) return;
    const { type, action, chainHash: id } = record;
    const taskId = textOrEmpty(record.taskId);
    for (const author of authorsOf(record)) {
      const laneId = laneControlId(taskId, author);
      const isMet = !own.has(laneId) && finishedAt(records, laneId) > index;
      if (isMet) for (const place of [laneId, taskId]) requests.delete(place);
    }
    if (type === "accept" || type === "accept_override") {
      const places = [...requests.keys()].filter((place) => place.endsWith(taskId));
      for (const place of places) requests.delete(place);
    }
    const isOthers = others.has(index + 1);
    if (type === "dispatch") {
      const laneId = laneControlId(taskId, dispatchedAgent(record));
      if (isOthers) own.delete(laneId);
      else own.add(laneId);
      for (const id of isOthers ? textsIn(record.steeringRecordIds) : []) {
        const steer = steers.get(id);
        if (steer) addTo(requests, laneId, steer);
        steers.delete(id);
      }
    }
    if (action === "operator_reassign") moves.delete(taskId);
    if (!isOthers) return;
    const move = action === "operator_reassign" && textFields(record, "reason", "at");
    if (move) moves.set(taskId, { id, taskId, text: move.reason, at: move.at });
    const steer = action === "operator_steer" && textFields(record, "id", "note", "at");
    if (steer) steers.set(steer.id, { id, taskId, text: steer.note, at: steer.at });
    const request = type === "request_changes" && textFields(record, "reason", "at");
    if (request) {
      const place = typeof record.agent === "string" ? laneControlId(taskId, record.agent) : taskId;
      addTo(requests, place, { id, taskId, text: request.reason, at: request.at });
    }
  });
  return [...steers.values(), ...[...requests.values()].flat(), ...moves.values()];
}
