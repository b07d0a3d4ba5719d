import { join } from "node:path";
import { createChannelRegistry } from "../channelRegistry.js";
import type { Desktop, LifeEvents } from "../desktop.js";
import { createEvents, wasHeld } from "../events.js";
import { openAddress, openBesideWindows, openPath, showInFolder } from "../openInSystem.js";
import { createSecrets, systemKeyStore } from "../secrets.js";
import { claimInstance } from "../singleInstance.js";
import { systemVersion } from "../systemVersion.js";
import { userFolder } from "../userFolders.js";
import { createDialogs } from "./dialogs.js";
import { keepBrowser } from "./startedBrowser.js";
import { type StrangePage, wishBehind } from "./strangePages.js";
import { createTaskbar } from "./taskbar.js";
import { createWindowList } from "./windowList.js";

interface DesktopOptions {
  /** The name of the data folder. */
  productName: string;
  version: string;
  packaged: boolean;
  resourcesFolder: string;
  /** The hosts that pages may reach. The browser can't resolve any other name. */
  reachableHosts?: readonly string[];
  /** Only for development, because the operator could damage a task with these tools. */
  developerTools?: boolean;
  /**
   * An additional connection to the pages for the driver of end-to-end tests. Never set in an
   * installed build.
   */
  debuggingPort?: string;
  /** Awaited when quitting, after the last page has closed. */
  lastWork?: () => Promise<unknown>;
}

/** The real implementation of the desktop. Creating it has no effect yet. */
export function createDesktop(options: DesktopOptions): Desktop {
  const folder = (name: Parameters<typeof userFolder>[0]) => userFolder(name, options.productName);
  const profileFolder = join(folder("data"), "Browser");
  const ownArguments = process.argv.slice(2);
  const isMac = process.platform === "darwin";

  const life = createEvents<LifeEvents>();
  const registry = createChannelRegistry();
  const browser = keepBrowser(
    {
      profileFolder,
      reachableHosts: options.reachableHosts ?? [],
      developerTools: options.developerTools ?? false,
      ...(options.debuggingPort && { debuggingPort: options.debuggingPort }),
      hearStrangePage(page) {
        if (isMac) grantWish(page);
      },
    },
    {
      started: (running) => list.follow(running),
      ended({ asked, signal, exitCode }) {
        list.forgetAll();
        if (asked) return;
        // On a Mac, "Quit" in the menu bar or the Dock ends the browser.
        if (isMac && exitCode === 0) return void quit();
        const reason = signal === "SIGKILL" ? "killed" : "crashed";
        life.emit("processGone", { type: "browser", reason, exitCode });
      },
    },
  );
  const taskbar = createTaskbar(browser.pid);
  const list = createWindowList(browser, registry, taskbar, {
    quit: () => void quit(),
    lastClosed() {
      if (!quitting) life.emit("allWindowsClosed", undefined);
    },
  });

  let quitting = false;
  async function quit(): Promise<void> {
    if (quitting || wasHeld((detail) => life.emit("quitAsked", detail))) return;
    quitting = true;
    if (!(await list.askAllToClose())) {
      quitting = false;
      return;
    }
    // The browser needs a moment to save what the pages stored last.
    await browser.close();
    await options.lastWork?.();
    process.exit(0);
  }

  function grantWish(page: StrangePage): void {
    const wish = wishBehind(page);
    if (wish === "window") life.emit("activated", undefined);
    if (wish !== "visit") return;
    openBesideWindows(page.address, page.browser).catch((error: Error) =>
      console.warn(`${page.address} was not opened:`, error.message),
    );
  }

  /** False if this process is ending. The other one then waits for that. */
  function hearSecondStart(theirArguments: readonly string[]): boolean {
    if (quitting) return false;
    // On macOS, this also happens when the user activates an application that has no window.
    const turnedTo = isMac && theirArguments.length === 0;
    if (turnedTo && list.windows.all().length === 0) {
      life.emit("activated", undefined);
      return true;
    }
    return !wasHeld((ask) => life.emit("secondStart", { ...ask, arguments: theirArguments }));
  }

  return {
    facts: {
      packaged: options.packaged,
      version: options.version,
      platform: process.platform,
      systemVersion: systemVersion(),
      arguments: ownArguments,
      executable: process.execPath,
      resourcesFolder: options.resourcesFolder,
      pageCacheFolder: join(profileFolder, "Default"),
      folder,
      prefersDark: list.prefersDark,
      workAreas: browser.workAreas,
    },
    life: {
      async claimSingleInstance() {
        const claimed = await claimInstance(folder("data"), ownArguments, hearSecondStart);
        if (claimed) {
          // Ctrl+C in the terminal, or the end of the session.
          for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
            process.on(signal, () => void quit());
          }
        }
        return claimed;
      },
      async ready() {
        await browser.get();
      },
      isReady: browser.isRunning,
      quit: () => void quit(),
      exit: (code) => process.exit(code),
      on: life.on,
    },
    windows: list.windows,
    channels: registry.channels,
    dialogs: createDialogs(browser, folder, list.dialogOwner),
    system: {
      openAddress,
      openPath,
      showInFolder: (target) => void showInFolder(target),
      noticesSupported: () => list.windows.all().length > 0,
      showNotice: list.showNotice,
      setApplicationId: taskbar.setApplicationId,
      setJumpList: taskbar.setJumpList,
    },
    secrets: createSecrets(systemKeyStore(options.productName)),
  };
}
