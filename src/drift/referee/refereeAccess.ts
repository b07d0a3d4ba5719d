import type { AccountSessionDescription } from "../../../common/account/account.js";
import { useSession } from "../../account/useSession.js";
import { hasHostedService, NO_SERVICE_TEXT } from "../../lib/bridge.js";

/** Why the referee can't be asked, or null if it can. */
export function refereeClosed(
  session: Pick<AccountSessionDescription, "signedIn"> | null,
): string | null {
  if (!hasHostedService()) return NO_SERVICE_TEXT;
  return session?.signedIn ? null : "Sign in to Ostrand to run a check.";
}

/** The same for the current session. */
export function useRefereeClosed(): string | null {
  return refereeClosed(useSession());
}
