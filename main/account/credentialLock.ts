/**
 * A session consists of several files that can't be changed in one step. Every change holds this
 * lock, and a marker file blocks the account from before the first write until all files are known
 * to be complete. After a crash the marker remains, so that an incomplete session is never used.
 */
import type { Account } from "./accountState.js";
import {
  clearAccountQuarantine,
  clearTokens,
  isAccountQuarantined,
  markAccountQuarantined,
} from "./operatorCreds.js";

const CREDENTIALS = "credentials";

/** Can't be nested: the operation must not call anything that takes this lock. */
export function withCredentialMutationLock<T>(
  { queue }: Account,
  operation: () => Promise<T>,
): Promise<T> {
  return queue.run(CREDENTIALS, operation);
}

/**
 * Called before the process ends. When the service answers a refresh, the old token is already
 * invalid. If the new one weren't stored, the operator would be signed out at the next start.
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

/** False when the account stays blocked. */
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
 * Removes the tokens, and unblocks the account only if they are certainly gone. After an error, the
 * session record is kept to show that there was a session.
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
