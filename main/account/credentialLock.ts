/**
 * A session lies in several files that no single write can change together. So every change holds
 * this lock, and a marker on the disk blocks the account from before the first write until the end
 * state is known to be whole. A crash in between leaves the marker, never half a session that passes
 * for a whole one.
 */
import type { Account } from "./accountState.js";
import {
  clearAccountQuarantine,
  clearTokens,
  isAccountQuarantined,
  markAccountQuarantined,
} from "./operatorCreds.js";

const CREDENTIALS = "credentials";

/** Not re-entrant: whoever holds the lock calls nothing that takes it. */
export function withCredentialMutationLock<T>(
  { queue }: Account,
  operation: () => Promise<T>,
): Promise<T> {
  return queue.run(CREDENTIALS, operation);
}

/**
 * For the end of the process. The service has spent the old token when it answers a refresh, so the
 * answer must still be stored: otherwise the operator is signed out at the next start.
 */
export async function whenCredentialWritesSettled(account: Account): Promise<void> {
  await account.refreshInFlight;
  await withCredentialMutationLock(account, async () => {});
}

export async function isStoreQuarantined({ credentials, store }: Account): Promise<boolean> {
  if (!credentials.isQuarantined && (await isAccountQuarantined(store))) {
    credentials.isQuarantined = true;
  }
  return credentials.isQuarantined;
}

/** False: the account stays blocked. */
export async function clearStoreQuarantine(
  { credentials, store }: Account,
  options: { allowPendingLogout?: boolean } = {},
): Promise<boolean> {
  const isLeftToLogout = () => credentials.logoutPending && !options.allowPendingLogout;
  if (isLeftToLogout() || !(await clearAccountQuarantine(store)) || isLeftToLogout()) return false;
  credentials.isQuarantined = false;
  return true;
}

/**
 * Removes the tokens, and unblocks the account only when that is proven. The session record stays
 * after a fault, as the trace that there was a session.
 */
export async function clearCredentialMaterial(
  account: Account,
  options: { keepSessionEmail: boolean; allowPendingLogout?: boolean },
): Promise<"cleared" | "uncertain"> {
  const { credentials, store } = account;
  await markAccountQuarantined(store, "credential_clear_unverified");
  credentials.isQuarantined = true;
  const remaining = await clearTokens(store, options);
  if (remaining.length > 0) console.error("[account] could not be removed:", remaining.join(", "));
  const isWhole = remaining.length === 0 && (await clearStoreQuarantine(account, options));
  return isWhole ? "cleared" : "uncertain";
}
