import type { AccountSessionDescription } from "../../../common/account/account.js";
import { DEFAULT_API_BASE, isSet } from "../../../common/product.js";
import { useSession } from "../../account/useSession.js";

/** Why the referee can't be asked, or null if it can. */
export function refereeClosed(
  session: Pick<AccountSessionDescription, "signedIn"> | null,
): string | null {
  if (session?.signedIn) return null;
  return isSet(DEFAULT_API_BASE)
    ? "Sign in to Ostrand to run a check."
    : "This build of Ostrand has no hosted service.";
}

/** The same for the current session. */
export function useRefereeClosed(): string | null {
  return refereeClosed(useSession());
}
