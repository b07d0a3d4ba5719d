/*
 * Exchanges an email and password for tokens at the login endpoint and stores them as the
 * account's session. Input is checked before anything is sent, and only an answer with an access
 * token reaches persistCredentialBundle. Two of the account's counters are read before the request
 * and compared again while storing, so a sign-out that happens in between wins.
 */
import {
  type AccountFetchResponse,
  accountResponseMessage,
  fetchAccountJson,
  jsonPost,
} from "../../common/account/accountFetch.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, trimmedText } from "../../common/lib/json.js";
import type { Account } from "./accountState.js";
import { persistCredentialBundle } from "./persistCredentials.js";
import { notCommittedText } from "./signInGrant.js";

type LoginResult =
  | { ok: true; email: string }
  | {
      ok: false;
      error:
        | "validation"
        | "network"
        | "invalid_credentials"
        | "backend_error"
        | "credential_storage";
      message: string;
      status?: number;
    };

/** The older sign-in with email and password. The page offers no way to use it. */
export async function handleLogin(
  account: Account,
  email: unknown,
  password: unknown,
): Promise<LoginResult> {
  const typedEmail = trimmedText(email);
  if (!typedEmail) return { ok: false, error: "validation", message: "Email is required." };
  if (typeof password !== "string" || !password) {
    return { ok: false, error: "validation", message: "Password is required." };
  }
  const { credentials } = account;
  // Must be read before the request. handleLogout raises both counters and a stored sign-in raises
  // accountEpoch, so either one makes canCommit false. A successful token renewal raises only
  // version and doesn't stop this sign-in.
  const { invalidation, accountEpoch } = credentials;
  const secrets = [password];
  let response: AccountFetchResponse;
  try {
    response = await fetchAccountJson(
      `${account.apiBase}/v1/auth/login`,
      jsonPost({ email: typedEmail, password }),
      { secrets, fetch: account.fetch },
    );
  } catch (error) {
    const message = `Network error during sign-in: ${errorMessageOf(error)}`;
    return { ok: false, error: "network", message };
  }
  const { status, json } = response;
  // Must come before the general check of response.ok, which would report a wrong password as
  // backend_error.
  if (status === 401 || status === 403) {
    const message = "Email or password is incorrect.";
    return { ok: false, error: "invalid_credentials", status, message };
  }
  const refused = (message: string): LoginResult => ({
    ok: false,
    error: "backend_error",
    status,
    message,
  });
  if (!response.ok) {
    const detail = accountResponseMessage(response, "", secrets);
    return refused(
      detail
        ? `Sign-in failed (${status}): ${detail}`
        : `Sign-in failed: backend returned ${status} ${response.statusText}.`,
    );
  }
  if (json === undefined || json === null) {
    return refused("Sign-in succeeded but the response could not be read.");
  }
  const data = response.data ?? {};
  const accessToken = trimmedText(data.access_token);
  if (!accessToken) return refused("Sign-in response did not include an access token.");

  const accountEmail = resolveEmail(data) ?? typedEmail;
  const outcome = await persistCredentialBundle(account, {
    accessToken,
    // Keeping the previous account's refresh token would bring that account back under the new
    // name.
    refreshToken: trimmedText(data.refresh_token) ?? "",
    issuer: "orvel",
    identity: { kind: "orvel", email: accountEmail },
    failureMode: "restore",
    // Called again after each token write and around the lifting of the block. The write raises
    // accountEpoch only once it has succeeded, so it never overtakes itself.
    canCommit: () =>
      credentials.invalidation === invalidation && credentials.accountEpoch === accountEpoch,
  });
  if (outcome.ok) return { ok: true, email: accountEmail };
  const message = await notCommittedText(account, outcome.recovery);
  return { ok: false, error: "credential_storage", message };
}

/**
 * Prefers the address inside user to the one beside it. Undefined when neither has text, so that
 * the caller falls back to the typed address.
 */
function resolveEmail({ user, email }: JsonObject): string | undefined {
  return (isJsonObject(user) ? trimmedText(user.email) : undefined) ?? trimmedText(email);
}
