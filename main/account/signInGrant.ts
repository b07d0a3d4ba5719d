/*
 * Finishes a browser sign-in by storing its tokens and turning the outcome into a state or a
 * message for the user. The grant carries the counters from its start, and they are compared with
 * the current ones throughout the write. notCommittedText also serves the sign-in by password, so
 * both describe a failed write alike.
 */
import type {
  BrowserSignInError,
  BrowserSignInFailure,
  BrowserSignInState,
} from "../../common/account/account.js";
import { displayText } from "../../common/lib/displayText.js";
import type { Account, PendingBrowserSignIn, SessionTokens } from "./accountState.js";
import { unreadableCredential } from "./operatorCreds.js";
import { type CredentialRecovery, persistCredentialBundle } from "./persistCredentials.js";
import type { AccountIdentity } from "./sessionRecord.js";

/** Stores the session, unless it was cancelled or overtaken by another sign-in or a sign-out. */
export async function commitBrowserGrant(
  account: Account,
  grant: PendingBrowserSignIn,
  tokens: SessionTokens,
  identity: AccountIdentity,
): Promise<BrowserSignInState> {
  const { credentials, signIn } = account;
  const outcome = await persistCredentialBundle(account, {
    ...tokens,
    issuer: identity.kind,
    identity,
    failureMode: "restore",
    // A cancelled or replaced grant fails the first two comparisons, and a sign-out the last two.
    canCommit: () =>
      signIn.pending === grant &&
      signIn.generation === grant.generation &&
      credentials.invalidation === grant.credentialInvalidation &&
      credentials.accountEpoch === grant.accountEpoch,
  });
  // Has to wait until the write is over, because canCommit requires the grant to be pending. It is
  // also dropped after a failure, so another attempt needs a new grant.
  dropGrant(account, grant);
  if (!outcome.ok) {
    return failure("credential_storage", await notCommittedText(account, outcome.recovery));
  }
  // Only the returned address goes through displayText. The stored identity keeps it as received.
  return { ok: true, state: "complete", email: displayText(identity.email) };
}

/** Why a sign-in couldn't be stored, and the state in which the account is now. */
export async function notCommittedText(
  { store }: Account,
  recovery: CredentialRecovery,
): Promise<string> {
  // Trying again would fail in the same way.
  const blocked = recovery === "unchanged" && (await unreadableCredential(store));
  return blocked
    ? `Ostrand could not save this account, because it can't read what stands at ${blocked}. Move it to another place, then start sign-in again.`
    : NOT_COMMITTED[recovery];
}

/**
 * The Record type makes a new CredentialRecovery value a type error until it has a text here.
 */
const NOT_COMMITTED: Record<CredentialRecovery, string> = {
  restored:
    "Ostrand could not securely save this account. Your previous session was preserved; start sign-in again.",
  cleared:
    "Ostrand could not securely save this account. The incomplete session was removed; start sign-in again.",
  uncertain:
    "Ostrand could not securely save or remove the incomplete session. Account access is blocked on this device until you sign in again or repair local storage.",
  superseded: "The local account state changed before sign-in completed. Start sign-in again.",
  unchanged:
    "Ostrand could not read the secure session before saving. No credentials were changed; start sign-in again.",
};

export function dropGrant({ signIn }: Account, grant: PendingBrowserSignIn): void {
  // A newer sign-in may have taken the place of this grant meanwhile, and it must stay pending.
  if (signIn.pending === grant) signIn.pending = undefined;
}

export function failure(
  error: BrowserSignInError,
  message: string,
  status?: number,
): BrowserSignInFailure {
  // Without a status the key is left out entirely instead of being set to undefined.
  return { ok: false, error, message, ...(status !== undefined && { status }) };
}
