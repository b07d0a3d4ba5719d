import type { LogoutResult } from "../../common/account/account.js";
import type { Account } from "./accountState.js";
import { clearCredentialMaterial, withCredentialMutationLock } from "./credentialLock.js";
import { markAccountQuarantined } from "./operatorCreds.js";

/**
 * Ends the session on this machine. The account is blocked immediately, and answers to earlier
 * calls no longer store anything.
 */
export async function handleLogout(account: Account): Promise<LogoutResult> {
  const { credentials, store } = account;
  credentials.isQuarantined = true;
  credentials.logoutPending = true;
  credentials.version += 1;
  credentials.invalidation += 1;
  credentials.accountEpoch += 1;
  // Written before waiting for the lock. If the process ends meanwhile, the next start must not be
  // signed in.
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
