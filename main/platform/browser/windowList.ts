import type { ChannelRegistry } from "../channelRegistry.js";
import {
  FRAME_HEIGHT,
  type MenuItem,
  type Notice,
  type Rectangle,
  type WindowOptions,
  type Windows,
} from "../desktop.js";
import { type OpenWindow, openAppWindow } from "./appWindow.js";
import type { Browser } from "./browserProcess.js";
import type { DialogOwner } from "./dialogWindow.js";
import { menuKeys } from "./menuKeys.js";
import { endWithin, type StartedBrowser } from "./startedBrowser.js";
import type { Taskbar } from "./taskbar.js";

interface WindowList {
  windows: Windows;
  prefersDark(): boolean;
  /** Tracks the windows of a browser that has just started. */
  follow(browser: Browser): void;
  /** The browser has ended, and all its windows with it. */
  forgetAll(): void;
  /** Undefined when no window is open. */
  dialogOwner(): DialogOwner | undefined;
  /** Only a page can show a notice, so this needs an open window. */
  showNotice(notice: Notice): void;
  /** False when a listener kept one of the windows open. */
  askAllToClose(): Promise<boolean>;
}

/** When the browser crashes, its process ends within this time after its windows. */
const DEATH_FOLLOWS_MS = 500;

export function createWindowList(
  browser: StartedBrowser,
  registry: ChannelRegistry,
  taskbar: Taskbar,
  { lastClosed, quit }: { lastClosed(): void; quit(): void },
): WindowList {
  let windows: OpenWindow[] = [];
  let menu: readonly MenuItem[] = [];
  let lastPageId = 0;
  let dark = false;

  function forget(window: OpenWindow): void {
    windows = windows.filter((open) => open !== window);
    window.end();
  }

  /** Distinguishes a user who closes the last window from a browser that crashed. */
  async function windowGone(window: OpenWindow, running: Browser): Promise<void> {
    const wasOpen = windows.includes(window);
    forget(window);
    if (!wasOpen || windows.length > 0) return;
    if (window.hasAgreedToClose() || !(await endWithin(DEATH_FOLLOWS_MS, running))) lastClosed();
  }

  return {
    windows: {
      async open(options) {
        lastPageId += 1;
        const pageId = lastPageId;
        const window = await browser.open((running) =>
          openAppWindow(options, {
            browser: running,
            pageId,
            registry,
            taskbar,
            keys: menuKeys(menu, process.platform, quit),
            place: placeOf(options, browser.workAreas()[0]),
            hearDarkPreference(preference) {
              dark = preference;
            },
          }),
        );
        windows.push(window);
        return window;
      },
      all: () => windows.filter((window) => !window.isDestroyed()),
      setMenu(items) {
        menu = items;
      },
    },
    prefersDark: () => dark,
    follow(running) {
      running.connection.on("Target.targetDestroyed", ({ targetId }) => {
        const window = windows.find((open) => open.targetId === targetId);
        if (window) void windowGone(window, running);
      });
    },
    forgetAll() {
      for (const window of windows) forget(window);
    },
    dialogOwner: () => windows[0]?.asDialogOwner,
    showNotice(notice) {
      const window = windows[0];
      if (!window) throw new Error("No window is open to show the notice.");
      window.showNotice(notice);
    },
    async askAllToClose() {
      for (const window of windows) {
        if (!(await window.askToClose())) return false;
      }
      return true;
    },
  };
}

/** In the middle of the main display, unless the options name a position. */
function placeOf(
  { place, width, height, minimumHeight }: WindowOptions,
  area: Rectangle = { x: 0, y: 0, width, height: height + FRAME_HEIGHT },
): Rectangle {
  if (place) return { ...place, width, height };
  const fitting = {
    width: Math.min(width, area.width),
    height: Math.min(height, Math.max(minimumHeight, area.height - FRAME_HEIGHT)),
  };
  return {
    x: area.x + Math.round((area.width - fitting.width) / 2),
    y: area.y + Math.round((area.height - fitting.height) / 2),
    ...fitting,
  };
}
