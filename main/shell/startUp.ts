import { keepFoundMerges } from "../board/acceptance/foundMerges.js";
import { recordEarlierMerges } from "../board/acceptance/unrecordedMerges.js";
import { keepOwnOrders } from "../record/ownOrders.js";
import { judgeRepositories } from "../repository/knownRepositories.js";
import { boardsOfProfile } from "./boardsOfProfile.js";
import { boardWatchListeners } from "./boardWatch.js";
import { watchQuit } from "./finishBeforeQuit.js";
import { allHandlers } from "./handlers/allHandlers.js";
import { registerMessageChannels, registerRequestChannels } from "./handlers/requestHandlers.js";
import { installAppMenu } from "./installAppMenu.js";
import { installIpcSenderGuard } from "./ipcSecurity.js";
import { jumpListTasks, launchCommandFromArgv } from "./jumpList.js";
import { createMainWindow, focusMainWindow, sendMenuCommand } from "./mainWindow.js";
import { pushRunEvents } from "./runSupervisor.js";
import type { Shell } from "./shell.js";
import { clearVolatileChromiumCaches } from "./volatileCaches.js";

const BROWSER_RETRY_MS = 60_000;
const BROWSER_LOST_AGAIN = "The browser that draws Ostrand's windows ended twice within a minute.";

/** Runs the application. Only the process that owns the data folder may call this. */
export async function startUp(shell: Shell): Promise<void> {
  const { life } = shell.desktop;
  life.on("processGone", (gone) => shell.appendRuntimeCrashLog("child-process-gone", { ...gone }));
  reopenAfterBrowserLoss(shell);
  life.on("secondStart", (start) => {
    if (shell.quitSequence.isEnding()) start.hold();
    else void answerSecondStart(shell, start.arguments);
  });
  watchQuit(shell, () => openAgain(shell));
  await getReady(shell);
}

/**
 * Prepares everything that the page's first request needs, in this order. Slow work isn't
 * awaited, and continues while the window opens.
 */
async function getReady(shell: Shell): Promise<void> {
  const { desktop, launch } = shell;
  await clearVolatileChromiumCaches(desktop.facts.pageCacheFolder, shell.appendRuntimeCrashLog);
  // Needed by all that reads the record of a board.
  await keepOwnOrders(shell.dataFolder, () => boardsOfProfile(shell.pageValues));
  await keepFoundMerges(shell.dataFolder);
  await judgeRepositories(shell.dataFolder);
  void recordEarlierMerges(shell.dataFolder);
  shell.runs.begin(shell.dataFolder, pushRunEvents(shell));
  const browserIsReady = desktop.life.ready();

  // Must run before any handler is registered, because it adds the check to all later ones.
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
 * If the browser crashes, the window is opened again. If that fails too, the application quits
 * normally, because without a window it couldn't be used.
 */
function reopenAfterBrowserLoss(shell: Shell): void {
  const { life } = shell.desktop;
  let lastLoss = Number.NEGATIVE_INFINITY;
  life.on("processGone", ({ type }) => {
    if (type !== "browser") return;
    const lostAgain = performance.now() - lastLoss < BROWSER_RETRY_MS;
    lastLoss = performance.now();
    if (lostAgain) console.error(BROWSER_LOST_AGAIN);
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
  // In development, the executable isn't the application.
  if (!facts.packaged || facts.platform !== "win32") return;
  try {
    await system.setJumpList(jumpListTasks(facts.executable));
  } catch (error) {
    console.warn("[window] jump list not set:", error);
  }
}
