/*
 * Creates one updater for the application and exposes its state, check, download and install steps
 * as requests. Answers go to the asking page, while state changes are pushed to all open windows.
 */
import { join } from "node:path";
import { createAppUpdater } from "../appUpdater.js";
import { quitAfterSettle } from "../finishBeforeQuit.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

export function updateHandlers(shell: Shell) {
  const { facts, windows } = shell.desktop;
  const updater = createAppUpdater({
    ...shell.launch.updates,
    currentVersion: facts.version,
    isPackaged: facts.packaged,
    downloadFolder: join(shell.dataFolder, "updates"),
    publish(state) {
      for (const window of windows.all()) window.push("updates:state", state);
    },
    // The quit sequence is looked up when this is called and not when the updater is created.
    settle: () => shell.quitSequence.settle(),
    quit: () => quitAfterSettle(shell),
  });
  return {
    "updates:getState": () => updater.getUpdateState(),
    "updates:check": () => updater.checkForAppUpdate(),
    "updates:download": () => updater.downloadAppUpdate(),
    "updates:install": () => updater.installAppUpdate(),
  } satisfies RequestHandlers;
}
