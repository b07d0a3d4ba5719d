import { useEffect, useMemo, useState } from "react";
import type { AccountSessionDescription } from "../../common/account/account.js";
import { getTavrinBridge, hasHostedService } from "../lib/bridge.js";
import { pageAccount } from "./accountLane.js";

/**
 * The operator's session, read again whenever he signs in or out. Null means that he works locally.
 */
export function useSession(): AccountSessionDescription | null {
  const lane = useMemo(() => pageAccount.lane(), []);
  const [session, setSession] = useState<AccountSessionDescription | null>(null);
  useEffect(() => {
    // A session lies in the system's key store, which asks for its password where it is closed.
    if (!hasHostedService()) return;
    const look = async () => {
      const read = lane.begin();
      const answer =
        (await getTavrinBridge()
          ?.authStatus()
          .catch(() => null)) ?? null;
      if (!lane.land(read, answer)) setSession(answer);
    };
    void look();
    return lane.onAccountChange(({ quiet }) => void (quiet && look()));
  }, [lane]);
  return session;
}
