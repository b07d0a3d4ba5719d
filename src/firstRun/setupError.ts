import { isJsonObject } from "../../common/lib/json.js";

/** Why no board could be opened, handed from the first screen to the choice of a folder. */

export function setupErrorState(reason: string | null): { setupError: string } | undefined {
  return reason?.trim() ? { setupError: reason } : undefined;
}

export function readSetupError(navigationState: unknown): string | null {
  const reason = isJsonObject(navigationState) ? navigationState.setupError : undefined;
  return typeof reason === "string" && reason.trim() ? reason.trim() : null;
}
