import { useSession } from "../../account/useSession.js";
import { useWebSession } from "../../account/webSession.js";
import { getBridge, hasHostedService, isWebShell } from "../../lib/bridge.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";

interface HostedReviewAccess {
  /** Null until it is known. */
  isSignedIn: boolean | null;
}

/** Null if there is no hosted service for reviews. */
export function useHostedReviewAccess(): HostedReviewAccess | null {
  const web = isWebShell();
  const { isSignedIn } = useWebSession();
  const session = useSession();
  const hasService = hasHostedService();
  const { value, error } = useKeyedBridgeRead(
    hasService && !web ? String(session?.signedIn) : null,
    () => Promise.resolve(getBridge()?.fleetIsAuthConfigured() ?? false),
    // The last answer holds while it is read again, so that no button is closed for a moment.
    { identity: () => "account" },
  );
  if (!hasService) return null;
  return { isSignedIn: web ? isSignedIn : error === null ? value : false };
}
