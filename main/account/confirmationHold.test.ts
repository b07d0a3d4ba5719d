/*
 * Runs whole sign-ins against a test service and checks what becomes of a session between the poll
 * that obtains it and the operator's answer. Most cases begin and confirm a request, poll until
 * the question appears, and then answer, cancel, replace or outwait it. The recorded requests show
 * whether a session was revoked or a code was sent on, and the stored identity shows whether
 * anything was saved.
 */
import { afterEach, describe, expect, it, test, vi } from "vitest";
import type { BrowserSignInState } from "../../common/account/account.js";
import { isJsonObject } from "../../common/lib/json.js";
import { beginBrowserSignIn, cancelBrowserSignIn, pollBrowserSignIn } from "./browserSignIn.js";
import {
  CONFIRMATION_WINDOW_MS,
  confirmBrowserSignIn,
  revokeHeldBrowserSignIn,
} from "./confirmationHold.js";
import { describeAuthSession } from "./describeAuthSession.js";
import { readSessionIdentity } from "./operatorCreds.js";
import { openTestAccount } from "./testing/testAccount.js";
import { getAccountJwtWithRefresh, refreshAccessToken } from "./tokenRefresh.js";

const LOGOUT = "/auth/v1/logout";

/** A sign-in through the second identity provider, up to the confirmation. */
async function openQuestion() {
  const test = await openTestAccount({ acceptSupabase: true });
  // The test service also plays the provider's project, so the requests to both end up in one
  // list.
  test.service.project = test.service.origin;
  await test.confirmSignIn();
  const id = idOf(await pollBrowserSignIn(test.account));
  const revocations = () => test.service.requests.filter(({ path }) => path === LOGOUT);
  return { ...test, id, revocations };
}

/**
 * Also checks that the state is the question for the expected address, so some tests call it only
 * for that.
 */
function idOf(state: BrowserSignInState): string {
  expect(state).toMatchObject({ ok: true, state: "confirm", email: "ada@example.com" });
  return "confirmationId" in state ? state.confirmationId : "";
}

// One test replaces the clock, which must not carry over into the others.
afterEach(() => {
  vi.useRealTimers();
});

test("a session of the second provider is stored once the operator agrees, and renewed there", async () => {
  const { account, service, id, restart } = await openQuestion();
  // 24 random bytes give 32 base64url characters, four for every three bytes.
  expect(id).toMatch(/^[\w-]{32}$/);
  // Polling again must repeat the same question. A new id would make the answer to the one on
  // screen a mismatch.
  expect(idOf(await pollBrowserSignIn(account))).toBe(id);
  // A wrong id saves nothing but leaves the question open, so the right id still works below.
  expect(await confirmBrowserSignIn(account, true, "another")).toMatchObject({ error: "mismatch" });
  expect(await describeAuthSession(account)).toMatchObject({ signedIn: false });
  expect(await confirmBrowserSignIn(account, true, id)).toMatchObject({ state: "complete" });

  const next = restart();
  const session = { signedIn: true, issuerKind: "supabase" };
  expect(await describeAuthSession(next)).toMatchObject(session);
  expect(await refreshAccessToken(next)).toEqual({ ok: true });
  // The hosted service never gets a token of the project, and a build without that provider sees no
  // account.
  expect(service.requests.some(({ path }) => path === "/v1/auth/refresh")).toBe(false);
  next.store = { ...next.store, acceptSupabase: false };
  expect(await getAccountJwtWithRefresh(next)).toBeNull();
});

describe("a session that nobody confirmed", () => {
  // Each row ends the wait in another way, and all must lead to the same result: one revocation
  // and nothing stored.
  it.each([
    ["is declined", (account, id) => confirmBrowserSignIn(account, false, id)],
    ["is cancelled", async (account) => cancelBrowserSignIn(account)],
    ["gives way to a newer one", (account) => beginBrowserSignIn(account, async () => {})],
    ["is open when the application quits", revokeHeldBrowserSignIn],
  ] satisfies [
    string,
    (account: Parameters<typeof cancelBrowserSignIn>[0], id: string) => unknown,
  ][])("is revoked when it %s", async (_what, end) => {
    const { account, id, revocations } = await openQuestion();
    await end(account, id);
    // Cancelling and starting anew return before the revocation has finished, so the test has to
    // wait for the request to appear.
    await expect.poll(revocations).toHaveLength(1);
    expect(await confirmBrowserSignIn(account, true, id)).toMatchObject({ error: "not_started" });
    expect(await readSessionIdentity(account.store)).toEqual({ kind: "absent" });
  });

  it("is revoked when nobody answers in time, and a late answer gets an explanation", async () => {
    // Only the date is replaced, so network calls go on and the real ten-minute timer doesn't
    // fire. The expiry is therefore found by comparing times when the answer arrives.
    vi.useFakeTimers({ toFake: ["Date"] });
    const { account, id, revocations } = await openQuestion();
    // Exactly 600,000 ms after the session was held, the question is still open. One more
    // millisecond makes it overdue.
    vi.setSystemTime(Date.now() + CONFIRMATION_WINDOW_MS);
    idOf(await pollBrowserSignIn(account));
    vi.setSystemTime(Date.now() + 1);
    expect(await confirmBrowserSignIn(account, true, id)).toMatchObject({ error: "expired" });
    // The first late answer ends the session. The second finds none and is recognised by the
    // remembered id, so it gets the same explanation without another revocation.
    expect(await confirmBrowserSignIn(account, true, id)).toMatchObject({ error: "expired" });
    expect(revocations()).toHaveLength(1);
  });

  it("delays quitting by two seconds at most", async () => {
    const { account, service } = await openQuestion();
    // The logout gets no answer while it is held, so only the time limit can end the wait. The
    // bound of 1900 ms leaves some room for timer inaccuracy.
    const held = service.hold(LOGOUT);
    const start = Date.now();
    await revokeHeldBrowserSignIn(account);
    expect(Date.now() - start).toBeGreaterThan(1900);
    held.release();
  });
});

describe("what the hosted service relays", () => {
  // Each row changes one field of an otherwise acceptable answer, so the refusal can only come
  // from that field.
  it.each([
    ["another project", { supabase_url: "https://elsewhere.example" }, /different sign-in project/],
    ["a code with a slash", { auth_code: "code/with/slashes" }, /invalid sign-in code/],
    ["no known grant", { grant: null }, /did not ask for/],
  ])("is refused before anything is sent: %s", async (_what, change, message) => {
    const { account, service, confirmSignIn } = await openTestAccount({ acceptSupabase: true });
    service.project = service.origin;
    await confirmSignIn();
    const project = { supabase_url: service.origin, issuer: `${service.origin}/auth/v1` };
    const relayed = { grant: "supabase_pkce", auth_code: "a-fine-code", ...project, ...change };
    const answer = async () => ({ status: 200, body: relayed });
    service.before.set("/v1/corvane/desktop-auth/token", answer);
    const refusal = { error: "backend_error", message: expect.stringMatching(message) };
    expect(await pollBrowserSignIn(account)).toMatchObject(refusal);
    // Neither the code nor the verifier may have reached the provider.
    expect(service.requests.some(({ path }) => path.startsWith("/auth/"))).toBe(false);
  });

  // Here the exchange succeeds and only the address is refused, so a session exists and must be
  // revoked. The first address hides a character that reverses the text direction, and the second
  // begins with a Kelvin sign that looks like a K.
  it.each([
    ["ada\u202E@example.com", /hidden or formatting characters/],
    ["\u212Aate@example.com", /Kelvin sign/],
    ["nobody", /did not identify an email/],
  ])("is refused when an address is disguised: %s", async (email, message) => {
    const { account, service, confirmSignIn } = await openTestAccount({ acceptSupabase: true });
    service.project = service.origin;
    service.email = email;
    await confirmSignIn();
    const refusal = { error: "backend_error", message: expect.stringMatching(message) };
    expect(await pollBrowserSignIn(account)).toMatchObject(refusal);
    await expect.poll(() => service.requests.at(-1)?.path).toBe(LOGOUT);
  });
});

test("the service's own sign-in is asked about too, whatever else it offers", async () => {
  const { account, service, confirmSignIn } = await openTestAccount({ acceptSupabase: true });
  // Without a readable configuration the plan stays empty, and the service signs in with its own
  // session.
  service.before.set("/v1/public/corvane/auth-config", async () => ({ status: 404 }));
  await confirmSignIn();
  const id = idOf(await pollBrowserSignIn(account));
  expect(await confirmBrowserSignIn(account, true, id)).toMatchObject({ state: "complete" });
  // The second round gets the service's normal configuration, but this test set no project.
  // Neither request may therefore offer the second provider's grant.
  service.before.clear();
  await confirmSignIn();
  idOf(await pollBrowserSignIn(account));
  const devices = service.requests.filter(({ path }) => path.endsWith("/device"));
  expect(devices.every(({ body }) => isJsonObject(body) && !("grants" in body))).toBe(true);
});
