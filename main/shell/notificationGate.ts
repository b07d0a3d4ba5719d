import { DRIFT_NOTIFICATION_KINDS, type DriftNotificationKind } from "../../common/bridge.js";

const NOTIFICATION_WINDOW_MS = 10 * 60 * 1000;

type Slot = "needs-you" | "heads-up" | "drift";

/** Whether a notification asks the operator to act or merely informs him. */
function notificationSlot(kind: DriftNotificationKind): Slot {
  return kind === "escalation" || kind === "scope-violation" ? "needs-you" : "heads-up";
}

export function notificationKind(value: unknown): DriftNotificationKind | undefined {
  return DRIFT_NOTIFICATION_KINDS.find((kind) => kind === value);
}

export function notificationTaskId(value: unknown): string | undefined {
  const id = typeof value === "string" ? value.trim() : "";
  return /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(id) ? id : undefined;
}

export function notificationThrottleKey(
  taskId: string | undefined,
  kind: DriftNotificationKind | undefined,
): string | undefined {
  return taskId && throttleKey(taskId, kind ? notificationSlot(kind) : "drift");
}

/**
 * Limits notifications to one of each kind per task within the given time. One that merely informs
 * is also suppressed by a recent one that asks to act, but not the other way round. Stores the time
 * if the notification may be shown.
 */
export function decideNotification(
  lastShown: Map<string, number>,
  key: string | undefined,
  now: number,
  windowMs = NOTIFICATION_WINDOW_MS,
): { show: boolean; retryAfterMs: number } {
  if (key === undefined) return { show: true, retryAfterMs: 0 };
  const waitFor = (other: string) =>
    Math.max(0, (lastShown.get(other) ?? Number.NEGATIVE_INFINITY) + windowMs - now);
  const [taskId = "", slot] = key.split("::");
  const retryAfterMs = Math.max(
    waitFor(key),
    slot === "heads-up" ? waitFor(throttleKey(taskId, "needs-you")) : 0,
  );
  if (retryAfterMs > 0) return { show: false, retryAfterMs };
  lastShown.set(key, now);
  return { show: true, retryAfterMs: 0 };
}

function throttleKey(taskId: string, slot: Slot): string {
  return `${taskId}::${slot}`;
}
