import { isJsonObject } from "../../common/lib/json.js";

/**
 * Passes the reason why no board could be opened from the first screen to the page where the
 * operator chooses a folder.
 */

export function setupErrorState(reason: string | null): { setupError: string } | undefined {
  return reason?.trim() ? { setupError: reason } : undefined;
}

export function readSetupError(navigationState: unknown): string | null {
  const reason = isJsonObject(navigationState) ? navigationState.setupError : undefined;
  return typeof reason === "string" && reason.trim() ? reason.trim() : null;
}
