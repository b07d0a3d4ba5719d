/*
 * Builds a handler that checks a drift message, limits how often it may appear and shows it as a
 * system notice. The throttle is asked last, so a payload that is refused earlier never touches
 * the map of times, which all calls of one handler share. A click brings an existing window to the
 * front, or opens one on macOS, and then passes on the task's id if there is one.
 */
import type { DriftNotificationAnswer } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject } from "../../common/lib/json.js";
import { PRODUCT_NAME } from "../../common/product.js";
import type { AppWindow } from "../platform/desktop.js";
import { createMainWindow, pushWhenLoaded } from "./mainWindow.js";
import {
  decideNotification,
  notificationKind,
  notificationTaskId,
  notificationThrottleKey,
} from "./notificationGate.js";
import type { Shell } from "./shell.js";

const MAX_TITLE = 120;
const MAX_BODY = 400;

/**
 * Shows a system notification about drift. Its text comes from an agent's return, so it must only
 * be displayed. Never throws, because the drift check continues in any case.
 */
export function createDriftNotifier(
  shell: Shell,
): (request: unknown, payload: unknown) => DriftNotificationAnswer {
  const lastShown = new Map<string, number>();
  const { system } = shell.desktop;

  return (_request, payload) => {
    try {
      if (!isJsonObject(payload)) return { ok: false };
      const title = oneLine(payload.title, MAX_TITLE);
      const body = oneLine(payload.body, MAX_BODY);
      if (!title && !body) return { ok: false };
      if (!system.noticesSupported()) return { ok: false, reason: "unsupported" };

      const taskId = notificationTaskId(payload.taskId);
      const key = notificationThrottleKey(taskId, notificationKind(payload.kind));
      if (!decideNotification(lastShown, key, Date.now()).show) {
        return { ok: false, reason: "throttled" };
      }
      system.showNotice({
        title: title || PRODUCT_NAME,
        body,
        onClick: () => void openFromNotice(shell, taskId),
      });
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: errorMessageOf(error) };
    }
  };
}

async function openFromNotice(shell: Shell, taskId: string | undefined): Promise<void> {
  const window = shell.desktop.windows.all()[0] ?? (await reopenOnMacos(shell));
  if (!window) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
  if (taskId) pushWhenLoaded(window, "notification:open", { taskId });
}

/** On other systems, a process without a window is about to quit. */
async function reopenOnMacos(shell: Shell): Promise<AppWindow | undefined> {
  const { facts, life } = shell.desktop;
  // Once quitting has been issued, a late click must not open a new window.
  const mayOpen = facts.platform === "darwin" && life.isReady() && !shell.quitIssuedAfterSettle;
  return mayOpen ? createMainWindow(shell) : undefined;
}

/**
 * Anything but a string becomes empty, which the caller treats as missing. A run of line breaks
 * turns into one space, so `"a\r\n\nb"` gives `a b`. Trimming comes before cutting, so leading
 * blanks don't use up the limit.
 */
function oneLine(value: unknown, max: number): string {
  if (typeof value !== "string") return "";
  return value
    .replace(/[\r\n]+/g, " ")
    .trim()
    .slice(0, max);
}
