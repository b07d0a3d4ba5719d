import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { TaskTimes } from "../../../common/board/opsSnapshot.js";
import { textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";

/** `records` are the validated ones. */
export function taskTimesOf(records: readonly BoardEventRecord[]): Record<string, TaskTimes> {
  const times = new Map<string, TaskTimes>();
  for (const record of records) {
    const taskId = textOrAbsent(record.taskId)?.trim().toUpperCase();
    const at = timeOf(record);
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

/** In one format, so that times can be compared as strings. */
export function timeOf({ at, ingestedAt }: BoardEventRecord): string | undefined {
  const said = Date.parse(textOrEmpty(at));
  if (Number.isNaN(said)) return undefined;
  // An agent's clock may be wrong, but its return can't be later than its record.
  const takenIn = Date.parse(textOrEmpty(ingestedAt)) || said;
  return new Date(Math.min(said, takenIn)).toISOString();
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
