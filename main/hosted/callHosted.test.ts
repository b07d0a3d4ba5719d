import { expect, it, test } from "vitest";
import { callHosted } from "../../common/hosted/callHosted.js";
import type { JsonValue } from "../../common/lib/json.js";
import { handleLogout } from "../account/signOut.js";
import { openTestAccount, type TestAccount } from "../account/testing/testAccount.js";
import { withAuthRefreshRetry } from "../account/tokenRefresh.js";
import { hostedDependencies } from "./hostedDependencies.js";

const CREDITS = "/v1/admin/credits";

function readCredits({ account }: TestAccount, isFree = false) {
  const call = {
    path: CREDITS,
    signedOut: "Sign in.",
    expired: "Sign in again.",
    unreachable: "Network error reading credits",
    isFree,
    read: (wallet: JsonValue) => ({ ok: true, wallet }) as const,
  };
  return callHosted(call, hostedDependencies(account));
}

test("a hosted call sends the token in its own header, and renews it when it has expired", async () => {
  const test = await openTestAccount();
  expect(await readCredits(test)).toMatchObject({ error: "auth_missing", message: "Sign in." });
  expect(test.service.requests).toEqual([]);

  await test.signIn();
  test.service.expireAccessTokens();
  expect(await readCredits(test)).toMatchObject({ error: "auth_expired", status: 401 });
  const renewed = await withAuthRefreshRetry(test.account, () => readCredits(test));
  expect(renewed).toEqual({ ok: true, wallet: { provisioned: false, is_metered: false } });
  expect(test.service.requests.some(({ headers }) => headers.authorization)).toBe(false);
});

it.each([
  [
    { status: 200, body: [1] },
    { ok: true, wallet: [1] },
  ],
  [
    { status: 200 },
    { error: "network", message: expect.stringContaining("The answer can't be read.") },
  ],
  [{ status: 307, headers: { location: "/elsewhere" } }, { error: "network" }],
  [
    { status: 500, body: { detail: "\u202EDown" } },
    { error: "backend_error", message: expect.stringContaining("Backend 500: Down") },
  ],
  [
    { status: 503 },
    { message: expect.stringContaining("Backend returned 503 Service Unavailable") },
  ],
  [
    { status: 402 },
    { error: "backend_error", message: "The server refused this hosted call and gave no reason." },
  ],
])("answers %j with a result", async (answer, result) => {
  const test = await openTestAccount();
  await test.signIn();
  test.service.before.set(CREDITS, async () => answer);
  expect(await readCredits(test)).toMatchObject(result);
  expect(test.service.requests.at(-1)?.path).toBe(CREDITS);
});

test("an answer that comes after signing out is dropped", async () => {
  const test = await openTestAccount();
  await test.signIn();
  const held = test.service.hold(CREDITS);
  const reading = readCredits(test, true);
  await held.arrived;
  await handleLogout(test.account);
  held.release();
  expect(await reading).toMatchObject({
    error: "network",
    message: "Network error reading credits: Account changed. Reload before continuing.",
  });
});

test("the service can't make a message repeat the token", async () => {
  const test = await openTestAccount();
  await test.signIn();
  test.service.before.set(CREDITS, async ({ headers }) => ({
    status: 402,
    body: { detail: `No credits for ${headers["x-jwt-token"]}` },
  }));
  expect(await readCredits(test)).toMatchObject({ message: "No credits for [redacted]" });
  expect(await readCredits(test, true)).toMatchObject({
    message: "Backend 402: No credits for [redacted]",
  });
});

const MAY_BE_CHARGED = /It may have been charged; check your balance before you ask again\.$/;

test.each([
  ["the connection closes", { status: 200, body: { done: true }, breaksOff: true }, true],
  ["a maintenance page comes", { status: 200, text: "<html>" }, true],
  ["a gateway stops waiting", { status: 504, text: "<html>" }, true],
  ["the answer is too long", { status: 200, text: " ".repeat(4 * 1024 * 1024 + 1) }, true],
  ["the service books and then fails", { status: 500, body: { detail: "Down" } }, true],
  ["the service refuses", { status: 429, body: { detail: "Later" } }, false],
])("when %s, the operator hears whether he may have paid", async (_what, answer, mayBeCharged) => {
  const test = await openTestAccount();
  await test.signIn();
  test.service.before.set(CREDITS, async () => answer);
  const said = (isFree: boolean) =>
    readCredits(test, isFree).then((result) => ("message" in result ? result.message : ""));
  expect(MAY_BE_CHARGED.test(await said(false))).toBe(mayBeCharged);
  expect(await said(true)).not.toMatch(MAY_BE_CHARGED);
  await test.service.close();
  expect(await said(false)).not.toMatch(MAY_BE_CHARGED);
});
