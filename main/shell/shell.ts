import { join } from "node:path";
import { SUPABASE_SIGNIN_ENABLED } from "../../common/featureSwitches.js";
import type { MenuCommand } from "../../common/shell/navigation.js";
import { createAccount } from "../account/account.js";
import { credentialFolder } from "../account/accountApiBase.js";
import type { Account } from "../account/accountState.js";
import type { AppWindow, Desktop } from "../platform/desktop.js";
import { type AppendRuntimeCrashLog, createCrashLog } from "./crashLog.js";
import { launchCommandFromArgv } from "./jumpList.js";
import { createKnownBoards, type KnownBoards } from "./knownBoards.js";
import type { Launch } from "./launch.js";
import { openPageValues, type PageValues } from "./pageValues.js";
import { askAboutLiveRuns } from "./quitQuestion.js";
import { QuitSequence } from "./quitSequence.js";
import type { RunSupervisor } from "./supervisedRuns.js";
import { openWindowStateStore, type WindowStateStore } from "./windowState.js";

/**
 * What start-up, quit and the request handlers share: the desktop, and the state that lives as
 * long as the process. A subject that needs another field adds it here, with a comment that says
 * who writes it.
 */
export interface Shell {
  desktop: Desktop;
  launch: Launch;
  /** The folder of this user's settings. It is never taken from a request. */
  dataFolder: string;
  appendRuntimeCrashLog: AppendRuntimeCrashLog;
  /** The operator's account with the hosted service. Its tokens never leave the main process. */
  account: Account;

  /**
   * The board that the operator last connected, scanned or watched. Written only by the handlers
   * of board scan, board watch and default board; agent provisioning and the guard take their
   * board from here, never from a request.
   */
  lastConnectedBoardFolder: string | null;
  /** Which board each window opened. Written by the handlers of board scan and board watch. */
  knownBoards: KnownBoards;
  /** The source project last picked. Written by the source-target picker. */
  lastAttachedSourceTarget: string | null;
  /** Agents that the last connect report said need a replace; only these may be forced. */
  provisionNeedingReplace: Set<string>;
  /** When this process started, in milliseconds. */
  mainLaunchedAt: number;
  /** When agents were first provisioned in this process, in milliseconds. */
  firstConnectAt: number | null;

  pageValues: PageValues;
  windowState: WindowStateStore;
  /** Whether the main window opened where it was left. Written when the window is placed. */
  windowWasRestored: boolean;
  /** While the main window is being opened. */
  mainWindowOpening: Promise<AppWindow> | undefined;
  /** What the jump list asked of this start. The first main window takes it. */
  launchCommand: MenuCommand | undefined;

  runs: RunSupervisor;
  quitSequence: QuitSequence;
  /** The one quit that follows a settled quit sequence has been issued. */
  quitIssuedAfterSettle: boolean;
}

export function createShell(desktop: Desktop, launch: Launch, runs: RunSupervisor): Shell {
  const dataFolder = desktop.facts.folder("data");
  return {
    desktop,
    launch,
    dataFolder,
    appendRuntimeCrashLog: createCrashLog(dataFolder),
    account: createAccount({
      apiBase: launch.apiBase,
      isPackaged: desktop.facts.packaged,
      store: {
        folder: credentialFolder(dataFolder, launch.apiBase),
        secrets: desktop.secrets,
        devToken: launch.devAuthToken,
        acceptSupabase: SUPABASE_SIGNIN_ENABLED,
      },
    }),
    lastConnectedBoardFolder: null,
    knownBoards: createKnownBoards(),
    lastAttachedSourceTarget: null,
    provisionNeedingReplace: new Set(),
    mainLaunchedAt: Date.now() - Math.round(process.uptime() * 1000),
    firstConnectAt: null,
    pageValues: openPageValues(join(dataFolder, "page")),
    windowState: openWindowStateStore(join(dataFolder, "window-state.json")),
    windowWasRestored: false,
    mainWindowOpening: undefined,
    launchCommand: launchCommandFromArgv(desktop.facts.arguments),
    runs,
    quitSequence: new QuitSequence({
      ...runs,
      ask: (live, parent) => askAboutLiveRuns(desktop, live, parent),
      log: (line) => console.log(line),
      warn: (line, detail = "") => console.warn(line, detail),
    }),
    quitIssuedAfterSettle: false,
  };
}
