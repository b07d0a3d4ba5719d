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

/** The service rotates the token when it answers: an answer lost to a short limit ends the session. */
const REFRESH_TIMEOUT_MS = 30_000;

const SUPERSEDED: TokenRefreshResult = {
  ok: false,
  error: "superseded",
  message: "A newer Ostrand account session replaced this refresh attempt.",
};

/**
 * Renews the tokens of the account. All who ask at once share one refresh: the service takes each
 * refresh token once.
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

/** The access token of a complete account session, renewed once when it is missing. */
export async function getAccountJwtWithRefresh(account: Account): Promise<string | null> {
  const { credentials } = account;
  const read = () =>
    withCredentialMutationLock(account, async () => {
      const token = await getStoredAccountAccessToken(account.store);
      const isBlocked = await isStoreQuarantined(account);
      return { token: isBlocked ? null : token, epoch: credentials.accountEpoch };
    });
  // Not under the lock, where a sign-out would wait for the system's unlock dialog.
  await account.store.secrets.available();
  const first = await read();
  if (first.token) return first.token;
  if (!(await refreshAccessToken(account, first.epoch)).ok) return null;
  const renewed = await read();
  return renewed.epoch === first.epoch ? renewed.token : null;
}

/** The same, and in a developer's run whatever other token there is. */
export async function getOperatorJwtWithRefresh(account: Account): Promise<string | null> {
  const token = await getAccountJwtWithRefresh(account);
  return token ?? (account.isPackaged ? null : await tokenOutsideSession(account));
}

/** For automatic audits, which refresh nothing. */
export async function getAutoAuditToken(account: Account): Promise<string | null> {
  const { store } = account;
  const token =
    store.acceptSupabase && (await getStoredAccountAccessToken(store).catch(() => null));
  return token || (await tokenOutsideSession(account));
}

/** What a blocked account holds is never sent, only what a developer brought himself. */
async function tokenOutsideSession(account: Account): Promise<string | null> {
  const token = await getOperatorJwt(account.store);
  return (await isStoreQuarantined(account)) ? account.store.devToken : token;
}

export function getAccountSessionGeneration({ credentials }: Account): number {
  return credentials.accountEpoch;
}

/** What `runWithAccountRefresh` needs of the account. */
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

/** Runs a hosted call, and once more after a refresh when its sign-in has expired. */
export async function withAuthRefreshRetry<Answer extends { ok: boolean; error?: unknown }>(
  account: Account,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const first = await run();
  if (first.ok || first.error !== "auth_expired") return first;
  return (await refreshAccessToken(account)).ok ? await run() : first;
}

// One refresh

/** What is about to be spent, and how the account stood when it was read. */
interface RefreshSnapshot {
  refreshToken: string;
  /** Of the second identity provider: its tokens are renewed there and nowhere else. */
  project: SupabaseProject | undefined;
  /** The stored tokens are still those that were read. */
  isStored(): boolean;
  /** No other sign-in has begun since. */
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
  // If the token was spent all the same, the next refresh is refused, and ends the session then.
  if (isForeign || (response.ok && response.json === undefined)) {
    const message = `Network error during token refresh: ${UNREADABLE_ANSWER_MESSAGE}`;
    return failure("network", message, status);
  }

  // Its gateway judges the key that was sent along, not the refresh token.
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
    // A sign-in that has only begun may be cancelled, and the old tokens are spent.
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

/** How a session ends whose refresh token is spent, and what is said when its removal isn't proven. */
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

/** Clears the credentials, but only those that were sent: a newer sign-in is never erased. */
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
  // A refresh never restores: the service has spent the previous token.
  restored: SUPERSEDED,
};
