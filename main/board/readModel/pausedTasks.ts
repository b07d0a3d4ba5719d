import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { PausedTask } from "../../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import {
  isPausedState,
  normalizeStateForRead,
  RESUMED_STATES,
} from "../../../common/board/packet/states.js";
import { textOrAbsent } from "../../../common/lib/json.js";

/**
 * What lay in each task that the operator has parked or blocked. `records` are the validated ones.
 */
export function pausedTasksOf(records: readonly BoardEventRecord[]): PausedTask[] {
  const tasks = new Map<string, PausedTask>();
  for (const record of records) {
    const { type, taskId } = record;
    const isAct = type === "agent_signal" && isConsoleAct(record);
    if (typeof taskId !== "string" || !(isAct || type === "dispatch")) continue;
    const state = normalizeStateForRead(textOrAbsent(record.state));
    // An agent can write such a trace too, for example to say that its work was merged.
    const resumes = RESUMED_STATES.find((known) => known === record.resumes);
    // Notes and checks leave the task where it is.
    if (isAct && isPausedState(state) && resumes) tasks.set(taskId, { taskId, resumes });
    else if (!isPausedState(state) && state !== "UNKNOWN") tasks.delete(taskId);
  }
  return [...tasks.values()];
}
