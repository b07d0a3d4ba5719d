import type { TavrinBridge } from "../../common/bridge.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../../common/shell/pageValues.js";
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
let webHasService = false;

/**
 * In a browser there is no main process, so the page calls the hosted service itself. `hasService`
 * says whether this build names one.
 */
export function setWebBridge(bridge: HostedBridge, hasService: boolean): void {
  webBridge = bridge;
  webHasService = hasService;
}

/** Without a hosted service, nothing may offer a review, credits or a sign-in. */
export function hasHostedService(): boolean {
  return isWebShell() ? webHasService : window.tavrin?.hasHostedService === true;
}

/** Stands in the place of what such a service would cost, where the operator looks for it. */
export const NO_SERVICE_TEXT = "This build of Ostrand has no hosted service.";

export function getBridge(): HostedBridge | undefined {
  return getTavrinBridge() ?? webBridge;
}

export function isWebShell(): boolean {
  return getTavrinBridge() === undefined;
}

export { BOARD_FOLDER_STORAGE_KEY };

/** The path of the board folder that was open last. */
export function savedBoardFolderPath(): string | null {
  const path = readStored(BOARD_FOLDER_STORAGE_KEY);
  return path?.trim() ? path : null;
}
