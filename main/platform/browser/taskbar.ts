/*
 * Turns calls about the application and its windows into requests to the Windows taskbar. They
 * share the application id, so `setApplicationId` has to come before the calls that should carry
 * it. Window requests also need the browser's process id and aren't awaited, while the jump list
 * needs no browser and passes a failure to its caller.
 */
import type { AppWindow, SystemServices } from "../desktop.js";
import { askTaskbar, type TaskbarRequest } from "../windowsTaskbar.js";
import { attempt } from "./attempt.js";

export interface Taskbar
  extends Pick<SystemServices, "setApplicationId" | "setJumpList">,
    Pick<AppWindow, "setProgress"> {
  /** Groups a new window under the application and not under the browser. */
  adoptWindow(): void;
}

/** Controls the taskbar, on Windows only. Elsewhere it does nothing. */
export function createTaskbar(
  browserPid: () => number | undefined,
  { platform = process.platform, ask = askTaskbar } = {},
): Taskbar {
  let applicationId = "";

  function askForWindow(wish: Omit<TaskbarRequest, "applicationId" | "windowOf"> = {}): void {
    // Asked anew for each wish. Without a process id the wish is dropped, not kept for later.
    const windowOf = browserPid();
    if (windowOf !== undefined) attempt(ask({ applicationId, windowOf, ...wish }));
  }
  return {
    setApplicationId(id) {
      applicationId = id;
    },
    adoptWindow() {
      if (platform === "win32") askForWindow();
    },
    setProgress(progress) {
      // Unlike the other methods, this one throws on other systems, so a caller has to expect
      // that.
      if (platform !== "win32") throw new Error("This system's taskbar shows no progress.");
      askForWindow({ progress });
    },
    async setJumpList(jumpList) {
      if (platform === "win32") await ask({ applicationId, jumpList });
    },
  };
}
