import { boardWatchListeners } from "./boardWatch.js";
import { allHandlers } from "./handlers/allHandlers.js";
import { registerMessageChannels, registerRequestChannels } from "./handlers/requestHandlers.js";
import { installAppMenu } from "./installAppMenu.js";
import { installIpcSenderGuard } from "./ipcSecurity.js";
import { jumpListTasks, launchCommandFromArgv } from "./jumpList.js";
import { createMainWindow, focusMainWindow, sendMenuCommand } from "./mainWindow.js";
import { watchQuit } from "./quit.js";
import { pushRunEvents } from "./runSupervisor.js";
import type { Shell } from "./shell.js";
import { clearVolatileChromiumCaches } from "./volatileCaches.js";

const BROWSER_RETRY_MS = 60_000;

/** Runs the application. Only the process that holds the data folder may call this. */
export async function startUp(shell: Shell): Promise<void> {
  const { life } = shell.desktop;
  life.on("processGone", (gone) => shell.appendRuntimeCrashLog("child-process-gone", { ...gone }));
  reopenAfterBrowserLoss(shell);
  life.on("secondStart", (start) => void answerSecondStart(shell, start.arguments));
  watchQuit(shell, () => openAgain(shell));
  await getReady(shell);
}

/**
 * Everything that must be in place before the page can send its first request, in this order.
 * Only the caches are waited for: whatever takes time goes on beside the opening window.
 */
async function getReady(shell: Shell): Promise<void> {
  const { desktop, launch } = shell;
  await clearVolatileChromiumCaches(desktop.facts.pageCacheFolder, shell.appendRuntimeCrashLog);
  shell.runs.begin(shell.dataFolder, pushRunEvents(shell));
  const browserIsReady = desktop.life.ready();

  // The guard wraps every later registration, so it comes before the first one.
  installIpcSenderGuard(desktop.channels, launch.trust);
  installAppMenu(shell);
  void setJumpList(shell);
  registerRequestChannels(desktop.channels, allHandlers(shell));
  registerMessageChannels(desktop.channels, boardWatchListeners(shell));

  await browserIsReady;
  await createMainWindow(shell);
  desktop.life.on("activated", () => {
    if (desktop.windows.all().length === 0) void createMainWindow(shell);
  });
}

/**
 * A browser that dies by itself takes the window, but no operator closed it: it opens again. When
 * the new one dies as well, or none can be started, the application quits the ordinary way: without
 * a window nobody could reach it any more.
 */
function reopenAfterBrowserLoss(shell: Shell): void {
  const { life } = shell.desktop;
  let lastLoss = Number.NEGATIVE_INFINITY;
  life.on("processGone", ({ type }) => {
    if (type !== "browser") return;
    const lostAgain = performance.now() - lastLoss < BROWSER_RETRY_MS;
    lastLoss = performance.now();
    if (lostAgain || shell.quitSequence.isSettled()) life.quit();
    else void openAgain(shell);
  });
}

async function openAgain(shell: Shell): Promise<void> {
  const { life } = shell.desktop;
  try {
    await life.ready();
    await createMainWindow(shell);
  } catch (error) {
    console.error("[window] not opened again:", error);
    life.quit();
  }
}

async function answerSecondStart(shell: Shell, args: readonly string[]): Promise<void> {
  await focusMainWindow(shell);
  const command = launchCommandFromArgv(args);
  if (command) sendMenuCommand(shell, command, "jump_list");
}

async function setJumpList({ desktop }: Shell): Promise<void> {
  const { facts, system } = desktop;
  // The executable of an unpackaged run is not the application.
  if (!facts.packaged || facts.platform !== "win32") return;
  try {
    await system.setJumpList(jumpListTasks(facts.executable));
  } catch (error) {
    console.warn("[window] jump list not set:", error);
  }
}
