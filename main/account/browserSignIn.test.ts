/*
 * Runs the browser sign-in against a test account with a scripted service, from the offer through
 * polling to the stored session. An entry in `service.before` sets the answer for one path, and
 * `service.hold` keeps a request waiting until `release`, so that a test can cancel or sign out in
 * between. The account carries the state from step to step, so the order of the calls within a
 * test matters.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it, test } from "vitest";
import { DEFAULT_API_BASE, VERIFICATION_ORIGINS } from "../../common/product.js";
import {
  allowedVerificationUrl,
  beginBrowserSignIn,
  cancelBrowserSignIn,
  pollBrowserSignIn,
} from "./browserSignIn.js";
import { describeAuthSession } from "./describeAuthSession.js";
import { handleLogout } from "./signOut.js";
import { continueAs, openTestAccount } from "./testing/testAccount.js";

/**
 * Takes the place of opening a browser where a test doesn't look at the address.
 */
const open = async () => {};

test("a sign-in ends with a sealed session that outlives the process", async () => {
  const { account, service, opened, confirmSignIn, restart } = await openTestAccount();
  // The blanks and capitals must be gone from each address that the account reports below.
  service.email = " Ada@Example.com ";
  await confirmSignIn();
  // Three polls at the same time get the same answer from one request, as the list of paths below
  // confirms.
  const [state, ...others] = await Promise.all([1, 2, 3].map(() => pollBrowserSignIn(account)));
  expect(state).toMatchObject({ ok: true, state: "confirm", email: "ada@example.com" });
  expect(others).toEqual([state, state]);
  // At this point the session is only held for confirmation, so the account still counts as signed
  // out until `continueAs`.
  expect(await describeAuthSession(account)).toMatchObject({ signedIn: false });
  const complete = { ok: true, state: "complete", email: "ada@example.com" };
  expect(await continueAs(account)).toEqual(complete);
  expect(service.requests.map(({ path }) => path)).toEqual([
    "/v1/corvane/desktop-auth/device",
    "/v1/corvane/desktop-auth/token",
  ]);
  expect(opened).toHaveLength(1);

  // The restarted account has to find the session in the store.
  expect(await describeAuthSession(restart())).toEqual({
    signedIn: true,
    email: "ada@example.com",
    source: "session",
    storeAvailable: true,
  });
  // Reads all files in the credentials folder as text, because a token in plain form must not turn
  // up in any of them.
  const { folder } = account.store;
  const names = await readdir(folder);
  const texts = await Promise.all(names.map((name) => readFile(join(folder, name), "utf8")));
  for (const token of service.tokens) expect(texts.join()).not.toContain(token);
});

describe("beginning to sign in", () => {
  it("reports that the build names no service, without using network or key store", async () => {
    const { account } = await openTestAccount();
    // Replaces fetch and the three key store functions and rejects, so `not_configured` has to be
    // found before one of them is needed.
    const asked = () => Promise.reject(new Error("asked"));
    account.store.secrets = { available: asked, seal: asked, unseal: asked };
    const unset = { ...account, apiBase: DEFAULT_API_BASE, fetch: asked };
    expect(await beginBrowserSignIn(unset, open)).toMatchObject({ error: "not_configured" });
  });

  it("says that there is no key store before the operator confirms anything", async () => {
    const { account, service } = await openTestAccount();
    account.store.secrets = { ...account.store.secrets, available: async () => false };
    expect(await beginBrowserSignIn(account, open)).toMatchObject({
      error: "credential_storage",
      message: expect.stringMatching(/^OS keystore unavailable/),
    });
    // The key store is checked before the service is asked, so no offer is requested that couldn't
    // be stored.
    expect(service.requests).toEqual([]);
  });

  const inTenMinutes = new Date(Date.now() + 600_000).toISOString();
  const inHalfAnHour = new Date(Date.now() + 1_800_000).toISOString();
  const address = `${VERIFICATION_ORIGINS[0]}/account?request_token=r1`;
  const offer = {
    request_token: "r1",
    verification_uri_complete: address,
    expires_at: inTenMinutes,
  };
  // An interval of 45 is cut to 30, the text "7" is read as a number, and "soon" falls back to 2.
  // An end ten minutes ahead is accepted, but one half an hour ahead is refused, as is one in the
  // past.
  it.each([
    ["a long interval", { ...offer, interval: 45 }, { ok: true, interval: 30 }],
    ["an interval as text", { ...offer, interval: "7" }, { ok: true, interval: 7 }],
    ["no number as interval", { ...offer, interval: "soon" }, { ok: true, interval: 2 }],
    ["a life too long", { ...offer, expires_at: inHalfAnHour }, { error: "backend_error" }],
    ["a past end", { ...offer, expires_at: "2020-01-01" }, { error: "backend_error" }],
    ["a token with a blank", { ...offer, request_token: "r 1" }, { error: "backend_error" }],
    [
      "an address with more in it",
      { ...offer, verification_uri_complete: `${address}&next=x` },
      { error: "invalid_verification_url" },
    ],
    ["a list for a body", [], { message: "Ostrand returned an unreadable sign-in response." }],
  ])("validates an offer with %s", async (_what, body, answer) => {
    const { account, service } = await openTestAccount();
    service.before.set("/v1/corvane/desktop-auth/device", async () => ({ status: 200, body }));
    const opened: string[] = [];
    const begun = await beginBrowserSignIn(account, async (url) => void opened.push(url));
    expect(begun).toMatchObject(answer);
    // The browser opens only for an accepted offer, and then once with exactly the offered
    // address.
    expect(opened).toEqual(begun.ok ? [address] : []);
  });

  it("opens no address but the product's own account page with this request", () => {
    const origin = VERIFICATION_ORIGINS[0];
    // Each entry departs from the accepted address in one respect: a trailing slash, another
    // request token, a fragment, a user name, plain http, a foreign host, or no URL at all.
    const refused = [
      `${origin}/account/?request_token=r1`,
      `${origin}/account?request_token=r2`,
      `${origin}/account?request_token=r1#top`,
      `${origin?.replace("https://", "https://ada@")}/account?request_token=r1`,
      `${origin?.replace("https", "http")}/account?request_token=r1`,
      "https://elsewhere.example/account?request_token=r1",
      "no address",
    ];
    expect(allowedVerificationUrl(`${origin}/account?request_token=r1`, "r1")).toBe(true);
    // Filtering for what was allowed makes a failure show the offending addresses.
    expect(refused.filter((url) => allowedVerificationUrl(url, "r1"))).toEqual([]);
  });
});

describe("waiting for the operator", () => {
  it("a newer sign-in replaces an older one", async () => {
    const { account } = await openTestAccount();
    const [first, second] = await Promise.all([
      beginBrowserSignIn(account, open),
      beginBrowserSignIn(account, open),
    ]);
    // The second call begins before the first has its offer, so the first finds itself overtaken
    // and only the second leaves something to poll.
    expect([first, second]).toMatchObject([{ error: "superseded" }, { ok: true }]);
    expect(await pollBrowserSignIn(account)).toMatchObject({ state: "pending" });
  });

  it("can be cancelled while the service takes its time, and then opens no browser", async () => {
    const { account, service } = await openTestAccount();
    const held = service.hold("/v1/corvane/desktop-auth/device");
    const opened: string[] = [];
    const begun = beginBrowserSignIn(account, async (url) => void opened.push(url));
    // Without this wait, the cancellation could come before the request is sent, and the test
    // would miss the case it is about.
    await held.arrived;
    expect(cancelBrowserSignIn(account)).toEqual({ ok: true });
    // Cancelling takes effect at once, while the service still holds its answer.
    expect(await pollBrowserSignIn(account)).toMatchObject({ error: "not_started" });
    held.release();
    expect(await begun).toMatchObject({ error: "superseded" });
    expect(opened).toEqual([]);
  });

  it("continues after a network error, and ends after a refusal", async () => {
    const { account, service, confirmSignIn } = await openTestAccount();
    const path = "/v1/corvane/desktop-auth/token";
    await confirmSignIn();
    // A redirect counts as a network error and isn't followed, which the last line of this test
    // confirms.
    service.before.set(path, async () => ({ status: 307, headers: { location: "/elsewhere" } }));
    expect(await pollBrowserSignIn(account)).toMatchObject({ error: "network" });
    // A page of HTML is no usable answer even with status 200. As after the redirect, the sign-in
    // stays pending, so the next poll asks again.
    for (const status of [200, 503]) {
      service.before.set(path, async () => ({ status, text: "<html>Back soon" }));
      expect(await pollBrowserSignIn(account)).toMatchObject({ error: "network" });
    }
    service.before.set(path, async () => ({ status: 400, body: { detail: " Too late. " } }));
    const refusal = {
      ok: false,
      error: "backend_error",
      status: 400,
      message: "The service says: Too late.",
    };
    expect(await pollBrowserSignIn(account)).toEqual(refusal);
    // The refusal has removed the pending sign-in, unlike the network errors before it.
    expect(await pollBrowserSignIn(account)).toMatchObject({ error: "not_started" });
    expect(service.requests.filter((request) => request.path === "/elsewhere")).toEqual([]);
  });

  // Both ways of ending drop the late answer, but the waiting poll reports a different error for
  // each.
  it.each([
    ["cancel", cancelBrowserSignIn, "not_started"],
    ["sign-out", handleLogout, "credential_storage"],
  ])("stores nothing of an answer that comes after a %s", async (_what, end, error) => {
    const { account, service, confirmSignIn } = await openTestAccount();
    await confirmSignIn();
    const held = service.hold("/v1/corvane/desktop-auth/token");
    const poll = continueAs(account);
    // The request has reached the service before the sign-in is ended, and its answer is released
    // only afterwards, so the result surely comes too late.
    await held.arrived;
    await end(account);
    held.release();
    expect(await poll).toMatchObject({ error });
    expect(await describeAuthSession(account)).toMatchObject({ signedIn: false });
  });
});
