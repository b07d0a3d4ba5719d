import type { Desktop } from "../platform/desktop.js";

/**
 * What the request handlers share: the desktop, and the state that lives as long as the process.
 * A subject that needs another field adds it here with the comment that says who writes it.
 */
export interface Shell {
  desktop: Desktop;
  /** The folder of this user's settings. It is never taken from a request. */
  dataFolder: string;

  /**
   * The board that the operator last connected, scanned or watched. Written only by the handlers
   * of board scan, board watch and default board; agent provisioning and the guard take their
   * board from here, never from a request.
   */
  lastConnectedBoardFolder: string | null;
  /** The source project last picked. Written by the source-target picker. */
  lastAttachedSourceTarget: string | null;
  /** Agents that the last connect report said need a replace; only these may be forced. */
  provisionNeedingReplace: Set<string>;
  /** When this process started, in milliseconds. */
  mainLaunchedAt: number;
  /** When agents were first provisioned in this process, in milliseconds. */
  firstConnectAt: number | null;

  /** Whether the main window opened where it was left. Written when the window is placed. */
  windowWasRestored: boolean;
}

export function createShell(desktop: Desktop): Shell {
  return {
    desktop,
    dataFolder: desktop.facts.folder("data"),
    lastConnectedBoardFolder: null,
    lastAttachedSourceTarget: null,
    provisionNeedingReplace: new Set(),
    mainLaunchedAt: Date.now() - Math.round(process.uptime() * 1000),
    firstConnectAt: null,
    windowWasRestored: false,
  };
}
