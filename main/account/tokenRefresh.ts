import {
  type AccountFetchResponse,
  accountResponseMessage,
  fetchAccountJson,
  jsonPost,
  UNREADABLE_ANSWER_MESSAGE,
} from "../../common/account/accountFetch.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { AccountRefreshDependencies } from "./accountAuthRetry.js";
import type { Account, TokenRefreshResult } from "./accountState.js";
import {
  clearCredentialMaterial,
  isStoreQuarantined,
  withCredentialMutationLock,
} from "./credentialLock.js";
import {
  getOperatorJwt,
  getStoredAccountAccessToken,
  getToken,
  readSessionIdentity,
} from "./operatorCreds.js";
import { type CredentialRecovery, persistCredentialBundle } from "./persistCredentials.js";
import type { SupabaseProject } from "./sessionRecord.js";
import { isBoundedOpaqueToken, MAX_SESSION_TOKEN_LENGTH } from "./sessionTokens.js";
import { goTrueSessionFrom, refreshAtGoTrue, trustedProject } from "./supabaseSignin.js";

/**
 * The service replaces the token when it answers. If a short time limit lost that answer, the
 * session would end.
 */
const REFRESH_TIMEOUT_MS = 30_000;

const SUPERSEDED: TokenRefreshResult = {
  ok: false,
  error: "superseded",
  message: "A newer Ostrand account session replaced this refresh attempt.",
};

/**
 * Renews the account's tokens. All callers at the same time share one refresh, because the service
 * accepts each refresh token only once.
 */
export function refreshAccessToken(
  account: Account,
  expectedAccountEpoch?: number,
): Promise<TokenRefreshResult> {
  const { accountEpoch } = account.credentials;
  if (expectedAccountEpoch !== undefined && expectedAccountEpoch !== accountEpoch) {
    return Promise.resolve(SUPERSEDED);
  }
  account.refreshInFlight ??= refreshAccessTokenOnce(account, expectedAccountEpoch).finally(() => {
    account.refreshInFlight = undefined;
  });
  return account.refreshInFlight;
}

/** The access token of a complete session. If it is missing, it is renewed once. */
export async function getAccountJwtWithRefresh(account: Account): Promise<string | null> {
  const { credentials } = account;
  const read = () =>
    withCredentialMutationLock(account, async () => {
      const token = await getStoredAccountAccessToken(account.store);
      const isBlocked = await isStoreQuarantined(account);
      return { token: isBlocked ? null : token, epoch: credentials.accountEpoch };
    });
  // Asked before taking the lock. Otherwise, signing out would have to wait for the system's unlock
  // dialog.
  await account.store.secrets.available();
  const first = await read();
  if (first.token) return first.token;
  if (!(await refreshAccessToken(account, first.epoch)).ok) return null;
  const renewed = await read();
  return renewed.epoch === first.epoch ? renewed.token : null;
}

/** The same, but a development build falls back to any other token. */
export async function getOperatorJwtWithRefresh(account: Account): Promise<string | null> {
  const token = await getAccountJwtWithRefresh(account);
  return token ?? (account.isPackaged ? null : await tokenOutsideSession(account));
}

/** For automatic audits, which don't renew tokens. */
export async function getAutoAuditToken(account: Account): Promise<string | null> {
  const { store } = account;
  const token =
    store.acceptSupabase && (await getStoredAccountAccessToken(store).catch(() => null));
  return token || (await tokenOutsideSession(account));
}

/** While the account is blocked, only a developer's own token may be sent. */
async function tokenOutsideSession(account: Account): Promise<string | null> {
  const token = await getOperatorJwt(account.store);
  return (await isStoreQuarantined(account)) ? account.store.devToken : token;
}

export function getAccountSessionGeneration({ credentials }: Account): number {
  return credentials.accountEpoch;
}

/** What `runWithAccountRefresh` needs from the account. */
export function accountRefreshDependencies(
  account: Account,
  expectedSessionGeneration?: number,
): AccountRefreshDependencies {
  return {
    getToken: () => getAccountJwtWithRefresh(account),
    getSessionGeneration: () => getAccountSessionGeneration(account),
    refreshAuth: async (generation) => (await refreshAccessToken(account, generation)).ok,
    ...(expectedSessionGeneration !== undefined && { expectedSessionGeneration }),
  };
}

/** Runs a hosted call. If the sign-in has expired, it is renewed and the call repeated once. */
export async function withAuthRefreshRetry<Answer extends { ok: boolean; error?: unknown }>(
  account: Account,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const first = await run();
  if (first.ok || first.error !== "auth_expired") return first;
  return (await refreshAccessToken(account)).ok ? await run() : first;
}

// One refresh

/** The refresh token to use, and the state of the account when it was read. */
interface RefreshSnapshot {
  refreshToken: string;
  /** Set for the second identity provider, whose tokens can be renewed only there. */
  project: SupabaseProject | undefined;
  /** Whether the stored tokens are still the ones that were read. */
  isStored(): boolean;
  /** Whether no other sign-in has begun since. */
  isSameGeneration(): boolean;
}

async function refreshAccessTokenOnce(
  account: Account,
  expectedAccountEpoch: number | undefined,
): Promise<TokenRefreshResult> {
  const read = await withCredentialMutationLock(account, () =>
    readRefreshSnapshot(account, expectedAccountEpoch),
  );
  if ("ok" in read) return read;
  const { refreshToken, project } = read;
  const secrets = project ? [refreshToken, project.anonKey] : [refreshToken];

  let response: AccountFetchResponse;
  try {
    response = project
      ? await refreshAtGoTrue(project, refreshToken, account.fetch)
      : await fetchAccountJson(
          `${account.apiBase}/v1/auth/refresh`,
          jsonPost({ refresh_token: refreshToken }),
          { secrets, timeoutMs: REFRESH_TIMEOUT_MS, fetch: account.fetch },
        );
  } catch (error) {
    return failure("network", `Network error during token refresh: ${errorMessageOf(error)}`);
  }
  const { status, statusText, isForeign } = response;
  // The token may have been used up nevertheless. The next refresh is then refused, which ends the
  // session.
  if (isForeign) {
    const message = `Network error during token refresh: ${UNREADABLE_ANSWER_MESSAGE}`;
    return failure("network", message, status);
  }

  // This status concerns the project's key and not the refresh token.
  if (project && status === 401) {
    return failure(
      "backend_error",
      "The sign-in project no longer accepts the key this session was created with. Your session was kept; sign in again.",
      status,
    );
  }
  const isRefused = project
    ? (status === 400 || status === 403) && response.data !== null
    : status === 401 || status === 403;
  if (isRefused) return endSession(account, read, status, SESSION_ENDS.refused);
  if (!response.ok) {
    const detail = accountResponseMessage(response, "", secrets);
    const message = detail
      ? `Token refresh failed (${status}): ${detail}`
      : `Token refresh failed: backend returned ${status} ${statusText}.`;
    return failure("backend_error", message, status);
  }
  if (!response.data) return endSession(account, read, status, SESSION_ENDS.unreadable);
  const { access_token: accessToken, refresh_token: rotatedToken } = response.data;
  if (
    !isBoundedOpaqueToken(accessToken, MAX_SESSION_TOKEN_LENGTH) ||
    !isBoundedOpaqueToken(rotatedToken, MAX_SESSION_TOKEN_LENGTH) ||
    (project && !goTrueSessionFrom(response.data, project).ok)
  ) {
    return endSession(account, read, status, SESSION_ENDS.incomplete);
  }

  const outcome = await persistCredentialBundle(account, {
    accessToken,
    refreshToken: rotatedToken,
    issuer: project ? "supabase" : "orvel",
    failureMode: "clear",
    // A new sign-in may have begun, but it may still be cancelled, and the old tokens are already
    // invalid.
    canCommit: read.isStored,
    expectedRefresh: refreshToken,
  });
  if (!outcome.ok) return NOT_ROTATED[outcome.recovery];
  return read.isSameGeneration() ? outcome : SUPERSEDED;
}

async function readRefreshSnapshot(
  account: Account,
  expectedAccountEpoch: number | undefined,
): Promise<RefreshSnapshot | TokenRefreshResult> {
  const { credentials, store } = account;
  const { version, invalidation, accountEpoch } = credentials;
  if (expectedAccountEpoch !== undefined && expectedAccountEpoch !== accountEpoch) {
    return SUPERSEDED;
  }
  if (await isStoreQuarantined(account)) {
    return failure(
      "credential_storage",
      "Local account credentials could not be verified. Sign in again or repair local storage.",
    );
  }
  const readToken = (issuer: "orvel" | "supabase") =>
    getToken(store, issuer, "refresh").catch(() => null);
  const identity = await readSessionIdentity(store);
  if (identity.kind === "unreadable" && store.acceptSupabase) {
    if ((await readToken("orvel")) || (await readToken("supabase"))) {
      return failure("credential_storage", untouched("could not be read"));
    }
  }
  const refreshToken =
    identity.kind === "orvel" || identity.kind === "supabase"
      ? await readToken(identity.kind)
      : null;
  if (!refreshToken) {
    return failure("no_refresh_token", "No stored refresh token; operator must sign in again.");
  }
  const project =
    identity.kind === "supabase" ? trustedProject(identity.project, account.apiBase) : undefined;
  if (identity.kind === "supabase" && !project) {
    return failure(
      "credential_storage",
      untouched("names a sign-in project this app will not use"),
    );
  }
  const isStored = () =>
    credentials.version === version && credentials.invalidation === invalidation;
  return {
    refreshToken,
    project,
    isStored,
    isSameGeneration: () => credentials.accountEpoch === accountEpoch,
  };
}

function untouched(what: string): string {
  return `The local account record ${what}, so it was left untouched and nothing was sent. Sign in again.`;
}

function failure(
  error: Extract<TokenRefreshResult, { ok: false }>["error"],
  message: string,
  status?: number,
): TokenRefreshResult {
  return { ok: false, error, message, ...(status !== undefined && { status }) };
}

/** What to report when a session has ended, depending on whether its removal is certain. */
interface SessionEnd {
  error: "invalid_refresh" | "backend_error";
  cleared: string;
  uncertain: string;
}

const SESSION_ENDS = {
  refused: {
    error: "invalid_refresh",
    cleared: "Session expired. Please sign in again.",
    uncertain: "Session expired, but Ostrand could not verify local credential removal.",
  },
  unreadable: {
    error: "backend_error",
    cleared: "Token refresh succeeded but the response could not be read. Sign in again.",
    uncertain:
      "Token refresh returned an unreadable response and local credential removal could not be verified.",
  },
  incomplete: {
    error: "backend_error",
    cleared:
      "Token refresh response did not include a complete rotated credential pair. Sign in again.",
    uncertain:
      "Token refresh returned an incomplete credential pair and local credential removal could not be verified.",
  },
} satisfies Record<string, SessionEnd>;

/**
 * Clears the credentials only if they are still the ones that were sent, so that a newer sign-in is
 * never erased.
 */
function endSession(
  account: Account,
  { refreshToken, project, isStored, isSameGeneration }: RefreshSnapshot,
  status: number,
  end: SessionEnd,
): Promise<TokenRefreshResult> {
  return withCredentialMutationLock(account, async () => {
    const { credentials, store } = account;
    const issuer = project ? "supabase" : "orvel";
    const stored = await getToken(store, issuer, "refresh").catch(() => null);
    const isTheirs = isStored() && isSameGeneration() && stored === refreshToken;
    if (!isTheirs) return { ...SUPERSEDED, status };
    credentials.version += 1;
    credentials.invalidation += 1;
    credentials.accountEpoch += 1;
    const cleared = await clearCredentialMaterial(account, { keepSessionEmail: true });
    return cleared === "cleared"
      ? failure(end.error, end.cleared, status)
      : failure("credential_storage", end.uncertain, status);
  });
}

const NOT_ROTATED: Record<CredentialRecovery, TokenRefreshResult> = {
  superseded: SUPERSEDED,
  cleared: failure(
    "credential_storage",
    "Ostrand could not rotate the secure session. The incomplete session was removed; sign in again.",
  ),
  uncertain: failure(
    "credential_storage",
    "Ostrand could not rotate or remove the incomplete secure session. Account access is blocked until you sign in again or repair local storage.",
  ),
  unchanged: failure(
    "credential_storage",
    "Ostrand could not read the secure session before rotation. No credentials were changed; sign in again.",
  ),
  // A refresh can't restore anything, because the previous token is invalid.
  restored: SUPERSEDED,
};
