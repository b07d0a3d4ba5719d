import type { PacketState, StateRead } from "../../../common/board/packet/states.js";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";

export interface SetAsideTask {
  taskId: string;
  packetPath: string;
  /** The task's own State, and the one in which it goes on. */
  state: StateRead;
  resumedState: PacketState;
}

/** How a task that was set aside goes on, by its State. */
export const RESUMES = {
  BLOCKED: {
    action: "unblock",
    label: "Unblock",
    busyLabel: "Unblocking…",
    verdict: "Operator cleared the blocker.",
    failed: "is still blocked",
  },
  DEFERRED: {
    action: "claim",
    label: "Un-park",
    busyLabel: "Un-parking…",
    verdict: "Operator took the task up again where it stood.",
    failed: "is still parked",
  },
} satisfies Partial<Record<StateRead, object>>;

export function resumeEvent(
  { taskId, packetPath, resumedState }: SetAsideTask,
  { action, verdict }: Pick<(typeof RESUMES)[keyof typeof RESUMES], "action" | "verdict">,
): Omit<PacketEventRequest, "boardFolderPath"> {
  return { filePath: packetPath, taskId, action, state: resumedState, verdict };
}

export const unblockEvent = (task: SetAsideTask) => resumeEvent(task, RESUMES.BLOCKED);
