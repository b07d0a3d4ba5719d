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
  /** Set for a sign-in. When tokens are renewed, the session record stays as it is. */
  identity?: AccountIdentity;
  /**
   * What happens when a write fails. A failed sign-in restores the previous session. A failed
   * refresh can't, because the old token is already invalid.
   */
  failureMode: "restore" | "clear";
  /** False once a newer sign-in, sign-out or refresh has overtaken this one. */
  canCommit(): boolean;
  /** Only replace the tokens if this refresh token is still the stored one. */
  expectedRefresh?: string;
}

export type CredentialRecovery =
  /** Nothing was changed, because something newer came first. */
  | "superseded"
  /**
   * Nothing was changed, because the current state couldn't be read or the account couldn't be
   * blocked.
   */
  | "unchanged"
  | "restored"
  | "cleared"
  /** Neither result could be confirmed, so the account stays blocked. */
  | "uncertain";

type CredentialBundleOutcome = { ok: true } | { ok: false; recovery: CredentialRecovery };

/** Stores the tokens and the identity of a session, either completely or not at all. */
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

/** False when a step fails or something newer has overtaken this write. */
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
    // While the second provider is switched off, files that an earlier build left of it don't
    // matter.
    if (!isEmptied && store.acceptSupabase) return false;
    await writeSessionIdentity(store, identity);
  }
  return canCommit() && (await clearStoreQuarantine(account)) && canCommit();
}

/**
 * `previous` is absent when the account was already blocked, because its session may be incomplete.
 */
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
      // Another operation may have unblocked the account meanwhile.
      await block(account);
      await restoreCredentials(store, previous);
      return (await clearStoreQuarantine(account)) ? "restored" : "uncertain";
    } catch {
      // An incomplete session is worse than none, so everything is cleared.
    }
  }
  return clearCredentialMaterial(account, { keepSessionEmail: true });
}
