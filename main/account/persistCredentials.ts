import type { Account } from "./accountState.js";
import {
  clearCredentialMaterial,
  clearStoreQuarantine,
  isStoreQuarantined,
  withCredentialMutationLock,
} from "./credentialLock.js";
import {
  type CredentialSnapshot,
  getToken,
  markAccountQuarantined,
  removeTokenPair,
  restoreCredentials,
  setToken,
  snapshotCredentials,
  writeSessionIdentity,
} from "./operatorCreds.js";
import type { AccountIdentity, Issuer } from "./sessionRecord.js";

interface CredentialBundle {
  accessToken: string;
  refreshToken: string;
  issuer: Issuer;
  /** Of a sign-in. Renewed tokens leave the session record as it stands. */
  identity?: AccountIdentity;
  /**
   * What becomes of the account when a write fails: a sign-in puts the previous session back. After
   * a refresh there is none left, since the service has spent its token.
   */
  failureMode: "restore" | "clear";
  /** False as soon as a newer sign-in, sign-out or refresh has overtaken this one. */
  canCommit(): boolean;
  /** The stored refresh token must still be this one. */
  expectedRefresh?: string;
}

export type CredentialRecovery =
  /** Nothing was touched: something newer came first. */
  | "superseded"
  /** Nothing was touched: the present state could not be read, or the account not be blocked. */
  | "unchanged"
  | "restored"
  | "cleared"
  /** Neither was confirmed: the account stays blocked. */
  | "uncertain";

export type CredentialBundleOutcome = { ok: true } | { ok: false; recovery: CredentialRecovery };

/** Stores the tokens and the identity of a session, all or nothing. */
export function persistCredentialBundle(
  account: Account,
  bundle: CredentialBundle,
): Promise<CredentialBundleOutcome> {
  return withCredentialMutationLock(account, async () => {
    const { credentials, store } = account;
    if (!bundle.canCommit()) return refused("superseded");
    let snapshot: CredentialSnapshot;
    try {
      snapshot = await snapshotCredentials(store);
      if (bundle.expectedRefresh !== undefined) {
        const stored = await getToken(store, bundle.issuer, "refresh");
        if (stored !== bundle.expectedRefresh) return refused("superseded");
      }
    } catch {
      return refused("unchanged");
    }
    const isTrusted = !(await isStoreQuarantined(account));
    if (!(await block(account))) return refused("unchanged");
    const isWritten = await writeBundle(account, bundle).catch(() => false);
    credentials.version += 1;
    if (!isWritten) {
      const previous = isTrusted ? snapshot : undefined;
      return refused(await recover(account, bundle, previous));
    }
    if (bundle.identity) credentials.accountEpoch += 1;
    return { ok: true };
  });
}

async function block({ credentials, store }: Account): Promise<boolean> {
  if (!(await markAccountQuarantined(store, "credential_update_in_progress"))) return false;
  credentials.isQuarantined = true;
  return true;
}

function refused(recovery: CredentialRecovery): CredentialBundleOutcome {
  return { ok: false, recovery };
}

/** False as soon as a step fails or something newer came in between. */
async function writeBundle(account: Account, bundle: CredentialBundle): Promise<boolean> {
  const { store } = account;
  const { issuer, identity, canCommit } = bundle;
  const access = await setToken(store, issuer, "access", bundle.accessToken);
  if (!access.ok || !canCommit()) return false;
  const refresh = await setToken(store, issuer, "refresh", bundle.refreshToken);
  if (!refresh.ok || !canCommit()) return false;
  if (identity) {
    const other = issuer === "orvel" ? "supabase" : "orvel";
    const isEmptied = await removeTokenPair(store, other);
    // While the second provider is off, nobody reads what an earlier build left of it.
    if (!isEmptied && store.acceptSupabase) return false;
    await writeSessionIdentity(store, identity);
  }
  return canCommit() && (await clearStoreQuarantine(account)) && canCommit();
}

/** `previous` is absent when it was blocked: half a session must not come back as a whole one. */
async function recover(
  account: Account,
  { failureMode }: CredentialBundle,
  previous: CredentialSnapshot | undefined,
): Promise<CredentialRecovery> {
  const { credentials, store } = account;
  if (failureMode === "clear") {
    credentials.invalidation += 1;
    credentials.accountEpoch += 1;
  } else if (previous) {
    try {
      // What came in between may have found the account unblocked already.
      await block(account);
      await restoreCredentials(store, previous);
      return (await clearStoreQuarantine(account)) ? "restored" : "uncertain";
    } catch {
      // Half a session is worse than none.
    }
  }
  return clearCredentialMaterial(account, { keepSessionEmail: true });
}
