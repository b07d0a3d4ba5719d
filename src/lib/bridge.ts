import type { TavrinBridge } from "../../common/bridge.js";
import { readStored } from "./storedValues.js";

/** The desktop app's bridge to the main process. Undefined in a browser. */
export function getTavrinBridge(): TavrinBridge | undefined {
  return typeof window === "undefined" ? undefined : window.tavrin;
}

/** The operations of the hosted service, which work on the desktop and in a browser. */
export type HostedBridge = Pick<
  TavrinBridge,
  | "askEvidenceService"
  | "fleetApproveGenerate"
  | "fleetCredits"
  | "fleetGenerate"
  | "fleetIsAuthConfigured"
  | "fleetReview"
  | "fleetSynthesize"
  | "verifyContextProof"
>;

let webBridge: HostedBridge | undefined;

/** In a browser there is no main process, so the page calls the hosted service itself. */
export function setWebBridge(bridge: HostedBridge): void {
  webBridge = bridge;
}

export function getBridge(): HostedBridge | undefined {
  return getTavrinBridge() ?? webBridge;
}

export function isWebShell(): boolean {
  return getTavrinBridge() === undefined;
}

export const BOARD_FOLDER_STORAGE_KEY = "tavrin-desktop.boardFolderPath";

/** The path of the board folder that was open last. */
export function savedBoardFolderPath(): string | null {
  const path = readStored(BOARD_FOLDER_STORAGE_KEY);
  return path?.trim() ? path : null;
}
