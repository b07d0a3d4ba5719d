import type { LogoutResult } from "../../common/account/account.js";
import type { Account } from "./accountState.js";
import { clearCredentialMaterial, withCredentialMutationLock } from "./credentialLock.js";
import { markAccountQuarantined } from "./operatorCreds.js";

/**
 * Ends the session on this machine. Everybody else finds the account blocked from the first moment,
 * and answers of calls that are still out store nothing.
 */
export async function handleLogout(account: Account): Promise<LogoutResult> {
  const { credentials, store } = account;
  credentials.isQuarantined = true;
  credentials.logoutPending = true;
  credentials.version += 1;
  credentials.invalidation += 1;
  credentials.accountEpoch += 1;
  // Before the wait for the lock: a process that ends meanwhile must not start signed in.
  await markAccountQuarantined(store, "logout_pending");
  try {
    const cleared = await withCredentialMutationLock(account, () =>
      clearCredentialMaterial(account, { keepSessionEmail: false, allowPendingLogout: true }),
    );
    if (cleared === "cleared") return { ok: true };
    return {
      ok: false,
      error: "credential_clear_failed",
      message:
        "Ostrand could not verify that every local account credential was removed. Hosted account access is blocked on this device until you sign in again or repair local storage.",
    };
  } finally {
    credentials.logoutPending = false;
  }
}
