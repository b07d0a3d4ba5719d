import type { TavrinBridge } from "../../common/bridge.js";
import { readStored } from "./storedValues.js";

/** The desktop's bridge object; it has every operation. Undefined in the web workspace. */
export function getTavrinBridge(): TavrinBridge | undefined {
  return typeof window === "undefined" ? undefined : window.tavrin;
}

/** What the hosted service does, wherever the page runs. */
export type HostedBridge = Pick<
  TavrinBridge,
  | "fleetApproveGenerate"
  | "fleetCredits"
  | "fleetGenerate"
  | "fleetIsAuthConfigured"
  | "fleetReview"
  | "fleetSynthesize"
  | "verifyContextProof"
>;

let webBridge: HostedBridge | undefined;

/** The page in a browser asks the service itself. */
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

/** The board folder that was open last, as it was stored. */
export function savedBoardFolderPath(): string | null {
  const path = readStored(BOARD_FOLDER_STORAGE_KEY);
  return path?.trim() ? path : null;
}
