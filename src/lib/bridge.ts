import type { TavrinBridge } from "../../common/bridge.js";
import { readStored } from "./storedValues.js";

/** The desktop's bridge object; it has every operation. Undefined in the web workspace. */
export function getTavrinBridge(): TavrinBridge | undefined {
  return typeof window === "undefined" ? undefined : window.tavrin;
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
