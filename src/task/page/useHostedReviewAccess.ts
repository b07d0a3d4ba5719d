/*
 * Combines the kind of shell, the session and one read over the bridge into a single answer about
 * hosted reviews.
 */
import { DEFAULT_API_BASE, isSet } from "../../../common/product.js";
import { useSession } from "../../account/useSession.js";
import { getBridge, isWebShell } from "../../lib/bridge.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";

interface HostedReviewAccess {
  /** Null until it is known. */
  isSignedIn: boolean | null;
}

/** Null if there is no hosted service for reviews. */
export function useHostedReviewAccess(): HostedReviewAccess | null {
  const session = useSession();
  const isThere = isWebShell() || session?.signedIn === true || isSet(DEFAULT_API_BASE);
  // The session's sign-in state is the key, so signing in or out changes it.
  const { value, error } = useKeyedBridgeRead(isThere ? String(session?.signedIn) : null, () =>
    Promise.resolve(getBridge()?.fleetIsAuthConfigured() ?? false),
  );
  // A failed read gives false, so it can't be mistaken for a pending one.
  return isThere ? { isSignedIn: error === null ? value : false } : null;
}
