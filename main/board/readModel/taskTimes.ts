import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { TaskTimes } from "../../../common/board/opsSnapshot.js";
import { textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";

/** `records` are the validated ones. */
export function taskTimesOf(records: readonly BoardEventRecord[]): Record<string, TaskTimes> {
  const times = new Map<string, TaskTimes>();
  const timeOf = eventTimesOf(records);
  for (const record of records) {
    const taskId = textOrAbsent(record.taskId)?.trim().toUpperCase();
    const at = timeOf.get(record);
    if (!taskId || at === undefined) continue;
    const known = times.get(taskId);
    const event = eventOf(record);
    times.set(taskId, {
      ...known,
      last: known && known.last > at ? known.last : at,
      ...(event && { [event]: at }),
      ...(event === "dispatched" && {
        dispatchedTo: textOrAbsent(record.agentId) ?? textOrAbsent(record.agent),
      }),
    });
  }
  return Object.fromEntries(times);
}

/** When each event happened. In one format, so that the times can be compared as strings. */
export const eventTimesOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlyMap<BoardEventRecord, string> => {
    const written = writingTimesOf(records);
    return new Map(
      records.flatMap((record, index) => {
        const writtenMs = written[index];
        if (writtenMs === undefined || Number.isNaN(writtenMs)) return [];
        // An agent's clock may be wrong, but its return can't be later than its record.
        const saidMs = record.ingestedAt === undefined ? writtenMs : msOf(record.at);
        return [[record, new Date(Math.min(saidMs || writtenMs, writtenMs)).toISOString()]];
      }),
    );
  },
);

/**
 * When each record was written, never earlier than the one before. The newest record has the present
 * clock. A later time comes from a clock that was set back since, and becomes one just before that of
 * the next record.
 */
function writingTimesOf(records: readonly BoardEventRecord[]): number[] {
  const times = records.map(({ at, ingestedAt }) => msOf(ingestedAt) || msOf(at));
  const newest = times.findLast((time) => !Number.isNaN(time)) ?? Number.NaN;
  let next = newest;
  for (let index = times.length - 1; index >= 0; index -= 1) {
    const time = times[index] ?? Number.NaN;
    next = time <= newest ? time : next - 1;
    times[index] = next;
  }
  let latest = 0;
  return times.map((time) => (latest = Math.max(latest, time)));
}

function msOf(time: unknown): number {
  return Date.parse(textOrEmpty(time));
}

function eventOf(
  record: BoardEventRecord,
): Exclude<keyof TaskTimes, "last" | "dispatchedTo"> | undefined {
  switch (record.type) {
    case "dispatch":
      return "dispatched";
    case "accept":
    case "accept_override":
      return "accepted";
    default:
      return undefined;
  }
}
