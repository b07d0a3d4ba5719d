/*
 * Sends the sign-in requests to the hosted service and turns their outcomes into results. Password
 * and provider sign-ins each judge the status in their own way, but share `request` for sending
 * and `enter` for accepting the token. `enter` stores the session, unless that would remove
 * another account's work: then it returns the step for the caller to run later.
 */
import {
  type AccountFetchResponse,
  fetchAccountJson,
  jsonPost,
} from "../../../common/account/accountFetch.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { type JsonObject, membersOf, trimmedText } from "../../../common/lib/json.js";
import { hasWebSession, removesWork, storeWebSession } from "../../account/webSession.js";
import { webApiBase } from "../webBuild.js";

export type WebSignInResult =
  { ok: true; email: string } | { ok: false; error: WebSignInError; message: string } | OtherOwner;

/** The browser holds work of another account. Nobody is signed in until the operator agrees. */
export interface OtherOwner {
  ok: false;
  error: "other_owner";
  /** May be empty. */
  email: string;
  /** Removes it and signs in. */
  replaceWork(): void;
}

type WebSignInError =
  | "validation"
  | "invalid_credentials"
  | "cancelled"
  | "config"
  | "network"
  | "not_provisioned"
  | "storage_full"
  | "backend_error";

/** Signs in with e-mail and password. */
export async function webSignIn(email: string, password: string): Promise<WebSignInResult> {
  // Only the address is trimmed. Blanks may be part of a password, so it is sent as typed.
  const typed = email.trim();
  if (!typed) return failed("validation", "Email is required.");
  if (!password) return failed("validation", "Password is required.");
  return request("/v1/auth/login", { email: typed, password }, password, (answer) => {
    const { status } = answer;
    if (status === 401 || status === 403) {
      return failed("invalid_credentials", "Incorrect email or password.");
    }
    if (!answer.ok) {
      const detail = trimmedText(answer.data?.detail);
      const message = detail ? `Sign-in failed: ${detail}` : `Sign-in failed (${status}).`;
      return failed("backend_error", message);
    }
    return enter(answer, typed, "Sign-in response did not include an access token.");
  });
}

/**
 * Signs in with a token from another provider. `accountName` is used when the answer contains no
 * e-mail address.
 */
export async function exchangeSignIn(
  provider: "Google" | "Microsoft",
  path: string,
  credential: { name: "id_token" | "access_token"; value: string },
  accountName = "",
): Promise<WebSignInResult> {
  // The provider decides the key: Google's body has `id_token` and Microsoft's has `access_token`.
  const body = { [credential.name]: credential.value, auto_provision: true };
  return request(path, body, credential.value, (answer) => {
    // Must come before the general check below, which would also catch 403 and hide the advice to
    // request access.
    if (answer.status === 403) {
      const message = `This ${provider} account isn’t enabled for Ostrand yet. Request access and we’ll add you.`;
      return failed("not_provisioned", message);
    }
    if (!answer.ok) return failed("backend_error", `Sign-in failed (${answer.status}).`);
    return enter(answer, accountName, "Sign-in response did not include a token.");
  });
}

async function request(
  path: string,
  body: JsonObject,
  secret: string,
  read: (answer: AccountFetchResponse) => WebSignInResult,
): Promise<WebSignInResult> {
  // Whatever is thrown here, by the fetch or by `read`, becomes a result, so callers need no catch
  // of their own.
  try {
    return read(await fetchAccountJson(webApiBase + path, jsonPost(body), { secrets: [secret] }));
  } catch (error) {
    return failed("network", `Network error during sign-in: ${errorMessageOf(error)}`);
  }
}

function enter(
  { data }: AccountFetchResponse,
  known: string,
  withoutToken: string,
): WebSignInResult {
  // A successful status doesn't guarantee a body that could be read.
  if (!data) {
    return failed("backend_error", "Sign-in succeeded but the response could not be read.");
  }
  const token = trimmedText(data.access_token);
  if (!token) return failed("backend_error", withoutToken);
  // The operator signed in another way, or in another tab, while this request was running.
  if (hasWebSession()) return failed("cancelled", "Somebody else has signed in meanwhile.");
  // The service's own address comes first, because it may differ from the typed one. The result
  // may still be empty if a provider named no account.
  const email = trimmedText(membersOf(data.user).email) ?? trimmedText(data.email) ?? known.trim();
  // Not called yet: storing the session for another account removes the work that is held, so the
  // check below has to come first.
  const signIn = () => storeWebSession(token, email);
  if (removesWork(email)) {
    return { ok: false, error: "other_owner", email, replaceWork: signIn };
  }
  // False means that nothing was stored and nobody is signed in, although the service accepted the
  // request.
  return signIn() ? { ok: true, email } : failed("storage_full", STORAGE_FULL);
}

const STORAGE_FULL =
  "You weren’t signed in. The storage of this page is full, so Ostrand couldn’t save whose work it holds. To make room, start without an account and use “Clear source” in a task’s panel, or press “Remove this work”.";

export function failed(error: WebSignInError, message: string): WebSignInResult {
  return { ok: false, error, message };
}
