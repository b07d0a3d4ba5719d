import type { AccountSessionDescription } from "../../common/account/account.js";
import { displayText } from "../../common/lib/displayText.js";
import type { Account } from "./accountState.js";
import { isStoreQuarantined, withCredentialMutationLock } from "./credentialLock.js";
import { readAccountSession } from "./operatorCreds.js";

const ISSUER_KINDS = { orvel: "email_link", supabase: "supabase" } as const;

/**
 * What the page may know of the account. Waits for changes in progress, during which the account
 * would look signed out.
 */
export async function describeAuthSession(account: Account): Promise<AccountSessionDescription> {
  const { store } = account;
  // Asked before taking the lock, because the system's unlock dialog may stay open for long.
  const storeAvailable = await store.secrets.available();
  const identity = await withCredentialMutationLock(account, async () => {
    const session = await readAccountSession(store).catch(() => null);
    return (await isStoreQuarantined(account)) ? undefined : session?.identity;
  });
  return {
    signedIn: identity !== undefined,
    email: identity ? displayText(identity.email) : null,
    source: identity ? "session" : "none",
    storeAvailable,
    ...(store.acceptSupabase && { issuerKind: identity ? ISSUER_KINDS[identity.kind] : null }),
  };
}
