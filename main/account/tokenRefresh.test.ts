/*
 * Runs token refresh, sign-out and retried calls against a local service that accepts each refresh
 * token once. Tests hold or replace an answer of that service, so that something else can happen
 * while a request is under way. A restarted account uses the same store, so what it can still do
 * shows what was saved, not what was in memory.
 */
import { describe, expect, it, onTestFinished, test } from "vitest";
import { fetchAccountJson } from "../../common/account/accountFetch.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { serveLocally } from "../platform/testing/localServer.js";
import { runWithAccountRefresh } from "./accountAuthRetry.js";
import type { Account } from "./accountState.js";
import { cancelBrowserSignIn } from "./browserSignIn.js";
import { whenCredentialWritesSettled } from "./credentialLock.js";
import { describeAuthSession } from "./describeAuthSession.js";
import { readSessionIdentity } from "./operatorCreds.js";
import { handleLogout } from "./signOut.js";
import { openTestAccount } from "./testing/testAccount.js";
import {
  accountRefreshDependencies,
  getAccountJwtWithRefresh,
  getAutoAuditToken,
  getOperatorJwtWithRefresh,
  refreshAccessToken,
  withAuthRefreshRetry,
} from "./tokenRefresh.js";

const REFRESH = "/v1/auth/refresh";
const CREDITS = "/v1/admin/credits";

/** Makes a hosted call like the real clients. */
function readCredits(account: Account) {
  // The token is passed in for each run, so the second run sends the refreshed one. The last
  // function tells which answer counts as expired, here status 401.
  return runWithAccountRefresh(
    accountRefreshDependencies(account),
    (token) =>
      fetchAccountJson(
        account.apiBase + CREDITS,
        { method: "GET", headers: { "X-JWT-Token": token } },
        { secrets: [token] },
      ),
    ({ status }) => status === 401,
  );
}

test("five calls refused at once cause one refresh, and all get through", async () => {
  const { account, service, signIn, restart } = await openTestAccount();
  await signIn();
  // Only access tokens expire here. The refresh token stays valid, so each of the five calls is
  // refused first and can then recover.
  service.expireAccessTokens();
  const answers = await Promise.all([1, 2, 3, 4, 5].map(() => readCredits(account)));
  expect(answers).toMatchObject(Array(5).fill({ ok: true, value: { status: 200 } }));
  // A second refresh with the same token would get 401, because the service deletes a refresh
  // token when it is used.
  expect(service.requests.filter(({ path }) => path === REFRESH)).toHaveLength(1);
  // The old pair is useless by now, so this succeeds only if the new one was saved.
  expect(await readCredits(restart())).toMatchObject({ ok: true, value: { status: 200 } });
});

describe("a late answer about the account", () => {
  it("stores nothing after a sign-out", async () => {
    const { account, service, signIn, restart } = await openTestAccount();
    await signIn();
    // The hold must be in place before the refresh starts, since the service looks it up when the
    // request comes in.
    const held = service.hold(REFRESH);
    const refresh = refreshAccessToken(account);
    await held.arrived;
    // A slow service doesn't block anything else.
    expect(await describeAuthSession(account)).toMatchObject({ signedIn: true });
    expect(await handleLogout(account)).toEqual({ ok: true });
    held.release();
    expect(await refresh).toMatchObject({ error: "superseded" });
    // Had the late answer been saved, the restarted account would find a refresh token here.
    expect(await refreshAccessToken(restart())).toMatchObject({ error: "no_refresh_token" });
  });

  it("is not handed over once the account is another one", async () => {
    const { account, service, signIn, confirmSignIn } = await openTestAccount();
    await signIn();
    const held = service.hold(CREDITS);
    const call = readCredits(account);
    await held.arrived;
    await confirmSignIn();
    held.release();
    // The service answers this call with 200, as its token is still valid, but the result is
    // dropped because another sign-in began meanwhile.
    expect(await call).toEqual({ ok: false, error: "superseded" });
    cancelBrowserSignIn(account);
    expect(await readCredits(account)).toMatchObject({ ok: true });
  });

  it("is stored if another sign-in has merely begun, because the old token is invalid", async () => {
    const { account, service, signIn, confirmSignIn } = await openTestAccount();
    await signIn();
    const held = service.hold(REFRESH);
    const refresh = refreshAccessToken(account);
    await held.arrived;
    await confirmSignIn();
    held.release();
    expect(await refresh).toMatchObject({ error: "superseded" });
    cancelBrowserSignIn(account);
    // The service spent the old token when the hold was released. This refresh works only if the
    // new token was saved, although the caller was told "superseded".
    expect(await refreshAccessToken(account)).toEqual({ ok: true });
  });

  it("is awaited before the process ends, because the old token is invalid", async () => {
    const { account, service, signIn, restart } = await openTestAccount();
    await signIn();
    const held = service.hold(REFRESH);
    void refreshAccessToken(account);
    await held.arrived;
    // Asked for while the answer is still held, so it has to wait for a write that can't have
    // begun yet.
    const settled = whenCredentialWritesSettled(account);
    held.release();
    await settled;
    expect(await refreshAccessToken(restart())).toEqual({ ok: true });
  });
});

describe("a refused refresh", () => {
  // The last column says whether the session survives. A JSON answer with status 200 but no full
  // pair ends it, while an HTML page keeps it even with status 200.
  it.each([
    ["a spent token", { status: 401 }, "invalid_refresh", false],
    ["half a pair", { status: 200, body: { access_token: "a" } }, "backend_error", false],
    ["no object", { status: 200, body: [] }, "backend_error", false],
    ["a maintenance page", { status: 200, text: "<html>Back soon" }, "network", true],
    ["a page that a proxy puts in its place", { status: 403, text: "<html>" }, "network", true],
    ["a fault of its own", { status: 500, body: { detail: "Down." } }, "backend_error", true],
  ])("ends the session only if its token is invalid: %s", async (_what, answer, error, stays) => {
    const { account, service, signIn, restart } = await openTestAccount();
    await signIn();
    service.before.set(REFRESH, async () => answer);
    expect(await refreshAccessToken(account)).toMatchObject({ error, status: answer.status });
    expect(await describeAuthSession(restart())).toMatchObject({ signedIn: stays });
    // The identity stays readable in every row, even where the session has ended.
    expect(await readSessionIdentity(account.store)).toMatchObject({ email: "ada@example.com" });
  });

  it("follows no redirect with the token, and repeats no secret", async () => {
    const { account, service, signIn } = await openTestAccount();
    await signIn();
    let heard = 0;
    const other = await serveLocally((_request, response) => {
      heard += 1;
      response.end();
    });
    onTestFinished(other.close);
    // Status 307 keeps the method and body, so following it would hand the refresh token to the
    // other server.
    const redirect = { status: 307, headers: { location: other.origin } };
    service.before.set(REFRESH, async () => redirect);
    expect(await refreshAccessToken(account)).toMatchObject({ error: "network" });
    // Replaces the redirect with an answer that echoes the token, which must come back as
    // [redacted].
    service.before.set(REFRESH, async ({ body }) => ({
      status: 500,
      body: { detail: `Unknown: ${body.refresh_token}` },
    }));
    expect(await refreshAccessToken(account)).toMatchObject({
      message: "Token refresh failed (500): Unknown: [redacted]",
    });
    expect(heard).toBe(0);
    expect(await describeAuthSession(account)).toMatchObject({ signedIn: true });
  });
});

describe("an account whose files can't be trusted", () => {
  it("is signed out after the process ended between two writes, and sends nothing", async () => {
    const { account, service, signIn, restart } = await openTestAccount({ devToken: "dev" });
    await signIn();
    const { secrets } = account.store;
    let seals = 0;
    account.store.secrets = {
      ...secrets,
      // The second seal never settles, which leaves the files as if the process had ended after
      // the first.
      seal: (text) => (++seals === 2 ? new Promise(() => {}) : secrets.seal(text)),
    };
    // Not awaited, because it can't finish. The poll below waits until the second seal is reached.
    void refreshAccessToken(account);
    await expect.poll(() => seals).toBe(2);

    const next = restart();
    next.store.secrets = secrets;
    // Emptied so that the last check sees only what the restarted account sends.
    service.requests.length = 0;
    expect(await describeAuthSession(next)).toMatchObject({ signedIn: false });
    expect(await refreshAccessToken(next)).toMatchObject({ error: "credential_storage" });
    expect(await getAccountJwtWithRefresh(next)).toBeNull();
    // The stored token is never sent, but a developer's own one is.
    expect(await getOperatorJwtWithRefresh(next)).toBe("dev");
    expect(await getAutoAuditToken(next)).toBe("dev");
    expect(service.requests).toEqual([]);
  });

  it("a new sign-in replaces tokens that can't be decrypted any more", async () => {
    const damaged = "doesn't open any more.";
    expectMessages(damaged, damaged, damaged);
    const { account, signIn } = await openTestAccount();
    await signIn();
    const { secrets } = account.store;
    account.store.secrets = { ...secrets, unseal: () => Promise.reject(new Error("other key")) };
    expect(await getAccountJwtWithRefresh(account)).toBeNull();
    // Unsealing still fails during this sign-in, so it must succeed without reading the old
    // tokens.
    await signIn();
    // Sealing worked throughout, so the new tokens open once unsealing is restored.
    account.store.secrets = secrets;
    expect(await getAccountJwtWithRefresh(account)).not.toBeNull();
  });
});

test("an installed build has no token outside a session", async () => {
  const { account } = await openTestAccount({ devToken: "dev" });
  // The store holds "dev" and nobody has signed in, yet a packaged build gets null.
  expect(await getOperatorJwtWithRefresh({ ...account, isPackaged: true })).toBeNull();
});

test("an expired call runs once more after a refresh, and never a third time", async () => {
  const { account, signIn } = await openTestAccount();
  let runs = 0;
  const call = async () => {
    runs += 1;
    return { ok: false, error: "auth_expired", runs };
  };
  expect(await withAuthRefreshRetry(account, call)).toMatchObject({ runs: 1 });
  await signIn();
  // The counter goes on from 1: the call is run 2, the refresh succeeds, and the repeat is run 3.
  // Another retry would make it 4.
  expect(await withAuthRefreshRetry(account, call)).toMatchObject({ runs: 3 });
});
