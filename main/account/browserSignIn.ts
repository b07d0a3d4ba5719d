/**
 * Signing in through the system's browser. The hosted service gives this process a grant, the
 * operator confirms it on the service's website, and the grant is exchanged for a session. The page
 * learns about the progress but never gets a token.
 */

import { createHash, randomBytes } from "node:crypto";
import type {
  BrowserSignInBegun,
  BrowserSignInFailure,
  BrowserSignInState,
} from "../../common/account/account.js";
import {
  type AccountFetchResponse,
  accountResponseMessage,
  fetchAccountJson,
  jsonPost,
  UNREADABLE_ANSWER_MESSAGE,
} from "../../common/account/accountFetch.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { JsonObject } from "../../common/lib/json.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { isSet, VERIFICATION_ORIGINS } from "../../common/product.js";
import { parseUrl } from "../platform/parseUrl.js";
import type { Account, PendingBrowserSignIn, SignInPlan } from "./accountState.js";
import {
  abandonPendingSignIn,
  awaitingConfirmationState,
  discardAwaitingConfirmation,
  holdForConfirmation,
} from "./confirmationHold.js";
import { confirmableGrantEmail, disguisedEmailMessage } from "./grantEmail.js";
import { STORE_UNAVAILABLE_MESSAGE } from "./sealedFiles.js";
import type { AccountIdentity } from "./sessionRecord.js";
import { isBoundedOpaqueToken, MAX_SESSION_TOKEN_LENGTH } from "./sessionTokens.js";
import { dropGrant, failure } from "./signInGrant.js";
import {
  checkRelayedAnswer,
  exchangePkceCode,
  fetchAuthConfig,
  GRANT_SUPABASE_PKCE,
  revokeSupabaseSession,
} from "./supabaseSignin.js";

const MAX_REQUEST_TOKEN_LENGTH = 8192;
/**
 * The limit is inclusive. A grant that expires further ahead than these 900,000 ms is refused as
 * incomplete, not shortened.
 */
const MAX_DEVICE_GRANT_LIFETIME_MS = 15 * 60_000;
/**
 * These are seconds, passed on to the page, while the lifetime above is in milliseconds.
 */
const POLL_INTERVAL_S = { least: 2, most: 30 };

const REPLACED = "A newer Ostrand sign-in request replaced this one.";
const BEGIN_REPLACED = failure("superseded", REPLACED);
/**
 * The poll reports a replaced request as "not_started", while the begin call that lost out reports
 * "superseded".
 */
const POLL_REPLACED = failure("not_started", REPLACED);

// Begin

/** `openAddress` opens an address in the system's browser. */
export async function beginBrowserSignIn(
  account: Account,
  openAddress: (address: string) => Promise<void>,
): Promise<BrowserSignInBegun | BrowserSignInFailure> {
  const { apiBase, signIn, store } = account;
  if (!isSet(apiBase)) {
    return failure(
      "not_configured",
      "This build of Ostrand has no account service, so there is nothing to sign in to. Nothing was sent.",
    );
  }
  // This runs before the first await, so that two overlapping calls take different generations. If
  // the first holds 5 and the second 6, the first finds 6 after its next await and gives up.
  const start = replaceSignIn(account);
  const isReplaced = () => signIn.generation !== start.generation;

  // It is better to fail here than after the operator has confirmed the sign-in by email.
  const canStore = await store.secrets.available({ anew: true });
  // After each await the replacement check comes before that step's own result. So a call that was
  // replaced reports only that, and not a storage, network or browser failure of a request nobody
  // waits for.
  if (isReplaced()) return BEGIN_REPLACED;
  if (!canStore) return failure("credential_storage", STORE_UNAVAILABLE_MESSAGE);
  // No plan means that this store takes no session of the second provider. An empty plan means
  // that it would, but no project was enabled. The poll treats the two differently when an answer
  // names a grant.
  const plan = store.acceptSupabase ? await planSignIn(account) : undefined;
  if (isReplaced()) return BEGIN_REPLACED;

  // 48 random bytes become 64 base64url characters. The verifier stays in this process until the
  // poll sends it as proof that the same process began the request.
  const verifier = randomBytes(48).toString("base64url");
  const offer = await requestGrant(account, verifier, plan);
  if (isReplaced()) return BEGIN_REPLACED;
  // Failures carry an "ok" field and offers do not, so its presence tells them apart.
  if ("ok" in offer) return offer;

  // The address is needed only to open the browser, so it is kept out of the pending grant.
  const { address, ...terms } = offer;
  const grant: PendingBrowserSignIn = { ...start, ...terms, verifier, ...(plan && { plan }) };
  // The grant is pending before the browser opens, so a poll or a cancellation that arrives while
  // the browser is still starting finds it.
  signIn.pending = grant;
  // A rejection becomes false rather than an exception, so that the replacement check still runs
  // first.
  const isOpened = await openAddress(address).then(
    () => true,
    () => false,
  );
  if (isReplaced()) return BEGIN_REPLACED;
  if (!isOpened) {
    dropGrant(account, grant);
    return failure("browser_open_failed", "Ostrand could not open your system browser.");
  }
  return { ok: true, expiresAt: grant.expiresAt, interval: grant.interval };
}

/** Ends any sign-in in progress, and makes account calls that began earlier invalid. */
function replaceSignIn(account: Account) {
  const { credentials, signIn } = account;
  // Raising the generation stops begin calls that are still waiting for a request and have no
  // pending grant yet.
  signIn.generation += 1;
  credentials.accountEpoch += 1;
  // This needs the old grant, so it comes before the field is cleared. It takes the held session
  // off the grant at once, and only the revocation goes on in the background.
  void discardAwaitingConfirmation(signIn.pending);
  signIn.pending = undefined;
  // From here on, a late answer to an older question gets "not_started" instead of the explanation
  // that it expired.
  signIn.expiredConfirmationId = undefined;
  // The values are read after the increments, so they describe this sign-in and not the one it
  // replaced. They are copied into the grant.
  return {
    generation: signIn.generation,
    credentialInvalidation: credentials.invalidation,
    accountEpoch: credentials.accountEpoch,
  };
}

/**
 * Any verdict but "enabled" gives an empty plan, so a missing configuration doesn't stop the
 * sign-in. It goes on without offering the second provider.
 */
async function planSignIn({ apiBase, fetch }: Account): Promise<SignInPlan> {
  const verdict = await fetchAuthConfig(apiBase, fetch);
  return verdict.kind === "enabled" ? { project: verdict.project } : {};
}

type GrantOffer = Pick<PendingBrowserSignIn, "requestToken" | "expiresAt" | "interval"> & {
  /** The address at which the operator confirms. */
  address: string;
};

async function requestGrant(
  account: Account,
  verifier: string,
  plan: SignInPlan | undefined,
): Promise<GrantOffer | BrowserSignInFailure> {
  // The hash is taken over the verifier's text, not over the bytes it encodes. The service sees
  // only this challenge now and can compare it with the verifier that the poll sends later.
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  let response: AccountFetchResponse;
  try {
    response = await fetchAccountJson(
      `${account.apiBase}/v1/corvane/desktop-auth/device`,
      jsonPost({
        code_challenge: challenge,
        ...(plan?.project && { grants: [GRANT_SUPABASE_PKCE] }),
      }),
      { secrets: [verifier], fetch: account.fetch },
    );
  } catch (error) {
    return failure("network", `Could not reach Ostrand accounts: ${errorMessageOf(error)}`);
  }
  if (!response.ok) {
    const fallback = "Ostrand could not start browser sign-in.";
    const message = refusalText(response, fallback, [verifier]);
    return failure("backend_error", message, response.status);
  }
  if (!response.data) {
    return failure("backend_error", "Ostrand returned an unreadable sign-in response.");
  }
  return readGrantOffer(response.data);
}

/** Marks the service's words, so that nobody takes them for Ostrand's own. */
function refusalText(
  response: AccountFetchResponse,
  fallback: string,
  secrets: readonly string[],
): string {
  // The empty fallback shows whether the service said anything. Otherwise Ostrand's own fallback
  // would also be marked as the service's words.
  const words = accountResponseMessage(response, "", secrets);
  return words ? `The service says: ${words}` : fallback;
}

function readGrantOffer(data: JsonObject): GrantOffer | BrowserSignInFailure {
  const { request_token: requestToken, verification_uri_complete: address } = data;
  const { expires_at: expiresAt } = data;
  // The token has to be checked first, because the address is compared with it below.
  if (
    !isBoundedOpaqueToken(requestToken, MAX_REQUEST_TOKEN_LENGTH) ||
    typeof address !== "string" ||
    typeof expiresAt !== "string" ||
    !isWithinGrantLifetime(expiresAt)
  ) {
    return failure("backend_error", "Ostrand returned an incomplete sign-in response.");
  }
  if (!allowedVerificationUrl(address, requestToken)) {
    return failure(
      "invalid_verification_url",
      "Ostrand refused an unexpected browser sign-in address.",
    );
  }
  return { requestToken, address, expiresAt, interval: pollInterval(data.interval) };
}

/**
 * An unreadable date gives NaN, which fails both comparisons and is refused. An expiry that is
 * 900,000 ms ahead passes; 900,001 ms or exactly now does not. The result depends on this
 * computer's clock.
 */
function isWithinGrantLifetime(expiresAt: string): boolean {
  const lifetime = Date.parse(expiresAt) - Date.now();
  return lifetime > 0 && lifetime <= MAX_DEVICE_GRANT_LIFETIME_MS;
}

/**
 * Falls back to 2 seconds for a missing, null or non-finite value, and otherwise keeps the number
 * within 2 to 30. So "5" gives 5, 0 gives 2, 90 gives 30 and "soon" gives 2.
 */
function pollInterval(value: unknown): number {
  const seconds = Number(value ?? POLL_INTERVAL_S.least);
  if (!Number.isFinite(seconds)) return POLL_INTERVAL_S.least;
  return Math.min(Math.max(seconds, POLL_INTERVAL_S.least), POLL_INTERVAL_S.most);
}

/** Accepts only the product's own account page, with this request as its only parameter. */
export function allowedVerificationUrl(address: string, requestToken: string): boolean {
  const url = parseUrl(address);
  if (!url) return false;
  // Spreading into an array keeps repeated names, so a second request_token makes the length 2 and
  // the address is refused. Looking the parameter up by name would miss that.
  const parameters = [...url.searchParams];
  const [name, value] = parameters[0] ?? [];
  return (
    VERIFICATION_ORIGINS.includes(url.origin) &&
    !url.username &&
    !url.password &&
    url.pathname === "/account" &&
    !url.hash &&
    parameters.length === 1 &&
    name === "request_token" &&
    value === requestToken
  );
}

// Poll

export async function pollBrowserSignIn(account: Account): Promise<BrowserSignInState> {
  const { signIn } = account;
  const grant = signIn.pending;
  if (!grant) return failure("not_started", "Start sign-in again.");
  // Overlapping polls of one grant share a single answer, so its token request and code exchange
  // aren't sent twice at once. A poll left over from an older grant is not reused.
  if (signIn.poll?.grant === grant) return signIn.poll.answer;
  const poll = {
    grant,
    answer: pollBrowserSignInOnce(account, grant).finally(() => {
      // A newer grant may have put its own poll here in the meantime, and that one must stay. The
      // callback runs only after the constant is assigned, so it can refer to it.
      if (signIn.poll === poll) signIn.poll = undefined;
    }),
  };
  signIn.poll = poll;
  return poll.answer;
}

async function pollBrowserSignInOnce(
  account: Account,
  grant: PendingBrowserSignIn,
): Promise<BrowserSignInState> {
  // Once a session is held, polling sends nothing more and repeats the question. This comes before
  // the expiry check, since the confirmation has its own time limit and may outlast the grant.
  if (grant.awaiting) return awaitingConfirmationState(account, grant, grant.awaiting);
  if (Date.parse(grant.expiresAt) <= Date.now()) {
    dropGrant(account, grant);
    return failure("expired", "This sign-in request expired. Start again.");
  }
  const secrets = [grant.requestToken, grant.verifier];
  let response: AccountFetchResponse;
  try {
    response = await fetchAccountJson(
      `${account.apiBase}/v1/corvane/desktop-auth/token`,
      jsonPost({ request_token: grant.requestToken, code_verifier: grant.verifier }),
      { secrets, fetch: account.fetch },
    );
  } catch (error) {
    // The grant is kept, since the next attempt may succeed.
    return failure("network", `Waiting for Ostrand accounts: ${errorMessageOf(error)}`);
  }
  // The grant may have been cancelled or replaced during the request. Comparing the object itself
  // keeps a late answer from affecting its successor.
  if (account.signIn.pending !== grant) return POLL_REPLACED;
  // This must come before the answer is read as a session, because 202 means that the operator
  // hasn't confirmed yet.
  if (response.status === 202) {
    const { expiresAt, interval } = grant;
    return { ok: true, state: "pending", expiresAt, interval };
  }
  // Such an answer counts as a connection problem, so the grant is kept and the next poll tries
  // again. The refusals below drop it.
  if (response.isForeign) {
    return failure("network", `Waiting for Ostrand accounts: ${UNREADABLE_ANSWER_MESSAGE}`);
  }
  if (!response.ok) {
    const fallback = "Browser sign-in could not be completed.";
    const message = refusalText(response, fallback, secrets);
    return refuseGrant(account, grant, message, response.status);
  }
  if (!response.data) {
    return refuseGrant(account, grant, "Ostrand returned an unreadable account response.");
  }
  // An empty plan counts here too, so a grant that was never requested is refused in the next
  // method. Without any plan, the answer is read as the hosted service's own session.
  if (grant.plan && "grant" in response.data) {
    return completeSupabaseGrant(account, grant, response.data);
  }
  return completeOwnGrant(account, grant, response.data);
}

/**
 * A session of the hosted service itself. Other accounts of this computer can read the address that
 * was opened in its list of processes, and whoever confirms there first decides on the account. So
 * the operator is always asked whether it is his.
 */
function completeOwnGrant(
  account: Account,
  grant: PendingBrowserSignIn,
  data: JsonObject,
): BrowserSignInState {
  const { access_token: accessToken, refresh_token: refreshToken } = data;
  const email = confirmableGrantEmail(data.email);
  if (
    !isBoundedOpaqueToken(accessToken, MAX_SESSION_TOKEN_LENGTH) ||
    !isBoundedOpaqueToken(refreshToken, MAX_SESSION_TOKEN_LENGTH) ||
    !email
  ) {
    // The more precise message about a disguised address wins. If the address is fine and a token
    // is missing, this is false and the general message is used.
    const disguise = !email && disguisedEmailMessage(data.email);
    const incomplete = "Ostrand returned an incomplete account response.";
    return refuseGrant(account, grant, disguise || incomplete);
  }
  return holdForConfirmation(account, grant, {
    tokens: { accessToken, refreshToken },
    identity: { kind: "orvel", email },
    revoke: async () => {},
  });
}

/**
 * A one-time code of the second identity provider, which is exchanged there together with this
 * request's verifier.
 */
async function completeSupabaseGrant(
  account: Account,
  grant: PendingBrowserSignIn,
  data: JsonObject,
): Promise<BrowserSignInState> {
  const project = grant.plan?.project;
  if (data.grant !== GRANT_SUPABASE_PKCE || !project) {
    return refuseGrant(
      account,
      grant,
      "Ostrand answered with a kind of sign-in this app did not ask for. Nothing was saved; start sign-in again.",
    );
  }
  // The relayed answer is compared with the planned project before anything is sent. The exchange
  // then uses the planned project, so the answer can't choose where the code and verifier go.
  const relayed = checkRelayedAnswer(data, project);
  if (!relayed.ok) return refuseGrant(account, grant, relayed.message);
  const exchange = await exchangePkceCode(project, relayed.code, grant.verifier, account.fetch);
  // Defined before the checks below because several exits need it. It does nothing after a failed
  // exchange, when there is no session to end.
  const revoke = async () => {
    if (!exchange.ok) return;
    await revokeSupabaseSession(project, exchange.session.accessToken, account.fetch);
  };
  // The exchange may have created a session after the operator cancelled. Nobody will be asked
  // about it, so it is revoked in the background.
  if (account.signIn.pending !== grant) {
    void revoke();
    return POLL_REPLACED;
  }
  if (!exchange.ok) {
    const secrets = [relayed.code, grant.verifier, grant.requestToken, project.anonKey];
    return refuseGrant(account, grant, serviceWords(exchange.message, secrets));
  }
  // The address is split off so that only the remaining fields are held as tokens.
  const { rawEmail, ...tokens } = exchange.session;
  const email = confirmableGrantEmail(rawEmail);
  if (!email) {
    // The session already exists at the provider, so refusing the grant alone would leave it valid
    // there.
    void revoke();
    const unnamed =
      "Supabase did not identify an email address for this sign-in. Nothing was saved; start sign-in again.";
    return refuseGrant(account, grant, disguisedEmailMessage(rawEmail) ?? unnamed);
  }
  const identity: AccountIdentity = { kind: "supabase", email, project };
  return holdForConfirmation(account, grant, { tokens, identity, revoke });
}

/**
 * For final refusals: the grant is dropped, so the operator has to start again. Failures worth
 * retrying return without coming here.
 */
function refuseGrant(
  account: Account,
  grant: PendingBrowserSignIn,
  message: string,
  status?: number,
): BrowserSignInFailure {
  dropGrant(account, grant);
  return failure("backend_error", message, status);
}

/** Answers immediately and revokes the session at the service in the background. */
export function cancelBrowserSignIn(account: Account): { ok: true } {
  void abandonPendingSignIn(account);
  return { ok: true };
}
