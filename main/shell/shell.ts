import { join } from "node:path";
import { SUPABASE_SIGNIN_ENABLED } from "../../common/featureSwitches.js";
import type { MenuCommand } from "../../common/shell/navigation.js";
import { createAccount } from "../account/account.js";
import { credentialFolder } from "../account/accountApiBase.js";
import type { Account } from "../account/accountState.js";
import type { AppWindow, Desktop } from "../platform/desktop.js";
import { withoutSaving } from "./capture.js";
import { type AppendRuntimeCrashLog, createCrashLog } from "./crashLog.js";
import { launchCommandFromArgv } from "./jumpList.js";
import { createKnownBoards, type KnownBoards } from "./knownBoards.js";
import type { Launch } from "./launch.js";
import { openPageValues, type PageValues } from "./pageValues.js";
import { askAboutLiveRuns, tellOfMerge } from "./quitDialogs.js";
import { QuitSequence } from "./quitSequence.js";
import { createMerges, type Merges } from "./runningMerges.js";
import type { RunSupervisor } from "./supervisedRuns.js";
import { openWindowStateStore, type WindowStateStore } from "./windowState.js";

/**
 * The state that startup, quitting and the request handlers share. It exists as long as the
 * process. Add further members here, with a comment that says who writes them.
 */
export interface Shell {
  desktop: Desktop;
  launch: Launch;
  /** The folder with this user's settings. It never comes from a request. */
  dataFolder: string;
  appendRuntimeCrashLog: AppendRuntimeCrashLog;
  /** The operator's account with the hosted service. Its tokens never leave the main process. */
  account: Account;

  /**
   * The board that the operator last connected, opened or watched. Written only by the handlers
   * that do this. Connecting the coding tools and the guard use this board, never one from a
   * request.
   */
  lastConnectedBoardFolder: string | null;
  /** The boards that each window has opened. Written by the handlers that open and watch boards. */
  knownBoards: KnownBoards;
  /** The source that was last picked. Written by the source picker. */
  lastAttachedSourceTarget: string | null;
  /**
   * Coding tools that need a replace, according to the last report. Only these may be overwritten.
   */
  provisionNeedingReplace: Set<string>;
  /** When this process started, in milliseconds. */
  mainLaunchedAt: number;
  /** When the coding tools were first connected in this session, in milliseconds. */
  firstConnectAt: number | null;

  pageValues: PageValues;
  windowState: WindowStateStore;
  /** Whether the main window opened at its stored position. Written when it is opened. */
  windowWasRestored: boolean;
  /** Set while the main window is being opened. */
  mainWindowOpening: Promise<AppWindow> | undefined;
  /**
   * The command from the taskbar menu with which the application was started. The first main window
   * receives it.
   */
  launchCommand: MenuCommand | undefined;

  runs: RunSupervisor;
  merges: Merges;
  quitSequence: QuitSequence;
  /** Quitting has continued after the question about active runs. */
  quitIssuedAfterSettle: boolean;
}

export function createShell(desktop: Desktop, launch: Launch, runs: RunSupervisor): Shell {
  const dataFolder = desktop.facts.folder("data");
  const pageValues = openPageValues(join(dataFolder, "page"));
  const windowState = openWindowStateStore(join(dataFolder, "window-state.json"));
  const merges = createMerges();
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
    pageValues: launch.capture ? withoutSaving(pageValues) : pageValues,
    windowState: launch.capture ? { ...windowState, save() {} } : windowState,
    windowWasRestored: false,
    mainWindowOpening: undefined,
    launchCommand: launchCommandFromArgv(desktop.facts.arguments),
    runs,
    merges,
    quitSequence: new QuitSequence({
      ...runs,
      merges,
      // A capture stops its own runs, and nobody is there to answer.
      ask: async (...question) =>
        launch.capture ? "quit" : await askAboutLiveRuns(desktop, ...question),
      tellOfMerge: (...news) => tellOfMerge(desktop, ...news),
      log: (line) => console.log(line),
      warn: (line, detail = "") => console.warn(line, detail),
    }),
    quitIssuedAfterSettle: false,
  };
}
