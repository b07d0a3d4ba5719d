/*
 * Checks which session is left when storing credentials fails, is interrupted or overlaps with
 * another change. Each test opens its own account and drives it through sign-in, renewal or
 * sign-out. Faults come from replacing account.store.secrets or from putting a folder where a
 * credential file belongs, and service.before sets the answers of single paths. Where a state has
 * to outlast the process, the test asks the account that restart() returns.
 */
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it, test } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import type { Account } from "./accountState.js";
import { describeAuthSession } from "./describeAuthSession.js";
import { markAccountQuarantined } from "./operatorCreds.js";
import { handleLogin } from "./passwordSignIn.js";
import { persistCredentialBundle } from "./persistCredentials.js";
import { handleLogout } from "./signOut.js";
import { continueAs, openTestAccount } from "./testing/testAccount.js";
import { getAccountJwtWithRefresh, refreshAccessToken } from "./tokenRefresh.js";

/** Makes the nth text that is sealed from now on fail. */
function failSeal(account: Account, nth: number): void {
  const { secrets } = account.store;
  // Counts from the call of failSeal, so it has to be called right before the operation under
  // test. With nth = 2, the first seal passes, the second rejects and the third passes again.
  // writeBundle stores the access token before the refresh token, so 2 hits the refresh token when
  // the new access token is already in place.
  let seals = 0;
  account.store.secrets = {
    ...secrets,
    seal: (text) =>
      ++seals === nth ? Promise.reject(new Error("The disk is full.")) : secrets.seal(text),
  };
}

describe("a sign-in that can't be stored whole", () => {
  it("leaves the previous session as it was", async () => {
    const { account, service, signIn, confirmSignIn } = await openTestAccount();
    await signIn();
    const token = await getAccountJwtWithRefresh(account);
    service.email = "grace@example.com";
    await confirmSignIn();
    failSeal(account, 2);
    expect(await continueAs(account)).toMatchObject({
      error: "credential_storage",
      message: expect.stringContaining("previous session was preserved"),
    });
    expect(await describeAuthSession(account)).toMatchObject({ email: "ada@example.com" });
    // The new access token had already replaced this one when the write failed, so equality shows
    // that it was put back.
    expect(await getAccountJwtWithRefresh(account)).toBe(token);
  });

  it("never brings back a session that was blocked", async () => {
    const { account, signIn, confirmSignIn } = await openTestAccount();
    await signIn();
    // The state that a process leaves when it ends in the middle of a change.
    await markAccountQuarantined(account.store, "credential_update_in_progress");
    await confirmSignIn();
    failSeal(account, 2);
    expect(await continueAs(account)).toMatchObject({
      message: expect.stringContaining("The incomplete session was removed"),
    });
    expect(await describeAuthSession(account)).toMatchObject({ signedIn: false });
  });

  it("names an object in place of a credential file, and succeeds once it is gone", async () => {
    const { account, signIn, confirmSignIn } = await openTestAccount();
    const obstacle = join(account.store.folder, "operator-refresh.bin");
    // A folder can't be read as a file, so the attempt ends as "unchanged" before any token is
    // written, and notCommittedText names the path.
    await mkdir(obstacle, { recursive: true });
    await confirmSignIn();
    expect(await continueAs(account)).toMatchObject({
      message: expect.stringContaining(`can't read what stands at ${obstacle}. Move it`),
    });
    await rm(obstacle, { recursive: true });
    await signIn();
  });

  it("gives way to a sign-out that comes between its two writes", async () => {
    const { account, confirmSignIn } = await openTestAccount();
    await confirmSignIn();
    const { secrets, folder } = account.store;
    let logout: ReturnType<typeof handleLogout> | undefined;
    account.store.secrets = {
      ...secrets,
      seal(text) {
        // Starts the sign-out once, at the first seal. handleLogout raises the counters before its
        // first await, so canCommit is false as soon as the access token is written. Awaiting it
        // here would deadlock, because it needs the lock that this write holds.
        logout ??= handleLogout(account);
        return secrets.seal(text);
      },
    };
    expect(await continueAs(account)).toMatchObject({ error: "credential_storage" });
    expect(await logout).toEqual({ ok: true });
    // Neither the overtaken write nor its recovery may leave a file behind once the sign-out is
    // done.
    expect(await readdir(folder)).toEqual([]);
  });
});

test("the session ends when renewed tokens can't be stored, because the old ones are invalid", async () => {
  const { account, signIn, restart } = await openTestAccount();
  await signIn();
  // Lets the renewed access token through and fails the refresh token. Restoring the old pair
  // would be useless here, so the session is cleared.
  failSeal(account, 2);
  expect(await refreshAccessToken(account)).toMatchObject({
    message: expect.stringContaining("The incomplete session was removed"),
  });
  // Asking a restarted account shows that the refresh token is gone from storage too, not just
  // from memory.
  expect(await refreshAccessToken(restart())).toMatchObject({ error: "no_refresh_token" });
});

test("of two simultaneous changes, only the first is stored", async () => {
  const { account } = await openTestAccount();
  // Both changes compare against this one value. The first raises version while it holds the lock,
  // for example from 1 to 2, so the second finds canCommit false at its first check and writes
  // nothing.
  const { version } = account.credentials;
  const persist = (token: string) =>
    persistCredentialBundle(account, {
      accessToken: token,
      refreshToken: token,
      issuer: "orvel",
      identity: { kind: "orvel", email: "ada@example.com" },
      failureMode: "restore",
      canCommit: () => account.credentials.version === version,
    });
  const outcomes = await Promise.all([persist("first"), persist("second")]);
  expect(outcomes).toEqual([{ ok: true }, { ok: false, recovery: "superseded" }]);
  expect(await getAccountJwtWithRefresh(account)).toBe("first");
});

describe("signing out", () => {
  it("removes every file, including those of interrupted writes", async () => {
    const { account, signIn } = await openTestAccount();
    await signIn();
    const { folder } = account.store;
    if (process.platform !== "win32") {
      for (const name of await readdir(folder)) {
        // The mask drops the file type bits: 0o100600 becomes 0o600. Windows has no such
        // permission bits, hence the condition above.
        expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600);
      }
    }
    // The name has the prefix operator-creds.bin.tmp- by which removeOwnFile finds leftovers.
    // settings.json doesn't have it and must survive.
    await writeFile(join(folder, "operator-creds.bin.tmp-1-abc"), "sealed");
    await writeFile(join(folder, "settings.json"), "{}");
    expect(await handleLogout(account)).toEqual({ ok: true });
    expect(await readdir(folder)).toEqual(["settings.json"]);
  });

  it("blocks the account over restarts when a file stays, until a new sign-in", async () => {
    expectMessages("could not be removed: access");
    const { account, service, signIn, restart } = await openTestAccount();
    await signIn();
    const obstacle = join(account.store.folder, "operator-creds.bin");
    await rm(obstacle);
    // unlink fails on a folder and lstat still finds it, so the removal can't be confirmed.
    await mkdir(obstacle);
    expect(await handleLogout(account)).toMatchObject({ error: "credential_clear_failed" });
    // Forgets the requests of the sign-in, so the empty list below proves that a blocked account
    // sends nothing.
    service.requests.length = 0;
    expect(await refreshAccessToken(restart())).toMatchObject({ error: "credential_storage" });
    expect(service.requests).toEqual([]);
    await rm(obstacle, { recursive: true });
    await signIn();
    expect(await refreshAccessToken(restart())).toEqual({ ok: true });
  });
});

describe("signing in by password", () => {
  const LOGIN = "/v1/auth/login";

  it("keeps nothing of the previous account", async () => {
    const { account, service, signIn } = await openTestAccount();
    await signIn();
    // Has no refresh_token, so the last check of this test fails if the token of the first sign-in
    // is kept.
    const body = { access_token: "a-token", user: { email: "grace@example.com" } };
    service.before.set(LOGIN, async () => ({ status: 200, body }));
    expect(await handleLogin(account, " grace ", "secret")).toEqual({
      ok: true,
      email: "grace@example.com",
    });
    const session = await readFile(join(account.store.folder, "operator-session.json"), "utf8");
    expect(JSON.parse(session)).toMatchObject({ email: "grace@example.com" });
    expect(await refreshAccessToken(account)).toMatchObject({ error: "no_refresh_token" });
  });

  it("never repeats the password, and follows no redirect with it", async () => {
    const { account, service } = await openTestAccount();
    // Sends the request text back as the error detail, which puts the password into the very field
    // that handleLogin quotes in its message.
    service.before.set(LOGIN, async ({ text }) => ({ status: 500, body: { detail: text } }));
    const refusal = await handleLogin(account, "ada", "secret");
    expect(refusal).toMatchObject({ error: "backend_error" });
    expect(JSON.stringify(refusal)).not.toContain("secret");
    // A client that follows a 307 repeats the method and the body, so the password would be sent
    // to the new location as well.
    service.before.set(LOGIN, async () => ({ status: 307, headers: { location: "/elsewhere" } }));
    expect(await handleLogin(account, "ada", "secret")).toMatchObject({ error: "network" });
    expect(service.requests.some(({ path }) => path === "/elsewhere")).toBe(false);
  });
});
