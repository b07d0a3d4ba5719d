/*
 * Checks signing in to the hosted service: what a build without a service answers, where tokens
 * may go, and how the app behaves beside a locked key store. One machine, one service and one key
 * store are set up before the tests and shared by those that use machine.running(). The two tests
 * that need another environment open a machine of their own. Requests and tokens are counted from
 * where a test begins, because the service keeps them over several tests.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { AccountService } from "../main/account/testing/accountService.js";
import { serveLocally } from "../main/platform/testing/localServer.js";
import { connectService, findInFiles, signIn } from "./hostedService.js";
import { type Keyring, openKeyring } from "./keyring.js";
import { type Machine, openMachine } from "./machine.js";

let machine: Machine;
let service: AccountService;
let keyring: Keyring;
beforeAll(async () => {
  machine = await openMachine();
  service = await connectService(machine);
  keyring = await openKeyring(machine);
});
afterAll(async () => {
  service.close();
  await machine.close();
});

test("says that a build has no service, and sends nothing over the network", async () => {
  const machine = await openMachine();
  onTestFinished(machine.close);
  const spy = join(machine.home, "spy.mjs");
  // Node loads this module before the app's own code, so the replaced functions are in place
  // before anything can connect. Connections to a local socket have a path and no port, and are
  // not reported.
  await writeFile(
    spy,
    `import dns from "node:dns";
import { Socket } from "node:net";
const { connect } = Socket.prototype;
Socket.prototype.connect = function (...args) {
  const [target] = args.flat();
  if (target?.port || typeof target === "number") console.log("CONNECTION", args);
  return Reflect.apply(connect, this, args);
};
const { lookup } = dns;
dns.lookup = (...args) => (console.log("LOOK-UP", args), lookup(...args));
`,
  );
  machine.environment.NODE_OPTIONS = `--import=${pathToFileURL(spy)}`;
  const app = await machine.start();
  expect(await app.ask("authStatus")).toMatchObject({ signedIn: false, storeAvailable: false });
  expect(await app.ask("beginBrowserSignIn")).toMatchObject({ error: "not_configured" });
  const none = {
    error: "not_configured",
    message: "This build of Ostrand has no hosted service. Nothing was sent.",
  };
  expect(await app.ask("fleetCredits")).toMatchObject(none);
  const planning = { idea: "A shop", apiMode: "byo" } as const;
  expect(await app.ask("fleetGenerate", planning)).toMatchObject(none);
  const review = { missionId: "m", prompt: "Look." };
  expect(await app.ask("fleetReview", review)).toMatchObject(none);
  const proof = "/v1/public/wendrel/injections/i/verify";
  expect(await app.ask("verifyContextProof", proof)).toMatchObject(none);
  const compare = { primaryVendor: "anthropic", decisions: [], agentReturn: "Done." };
  expect(await app.ask("driftCompare", compare)).toMatchObject({ message: none.message });
  expect(await app.ask("teamRequest", { action: "list" })).toMatchObject({
    status: 0,
    message: none.message,
  });
  expect(await app.ask("analyticsReady")).toBe(false);
  expect(await app.ask("checkForUpdates")).toMatchObject({
    phase: "error",
    message: "Update checks run from an installed Ostrand build.",
  });
  await app.quit();
  // The output is read after quitting, so that a connection made while the app ends would count
  // too.
  expect(app.output()).not.toMatch(/CONNECTION|LOOK-UP/);
});

test("keeps the operator signed in after a restart, and stores no token unencrypted", async () => {
  const issued = service.tokens.length;
  const first = await machine.running();
  await signIn(machine, first, service);
  const paths = {
    hostedCall: "/v1/admin/credits",
    refresh: "/v1/auth/refresh",
    poll: "/v1/corvane/desktop-auth/token",
  };
  let heard = 0;
  // This server stands for a foreign address. The redirects below lead to it, and its counter has
  // to stay at 0.
  const other = await serveLocally((_request, response) => {
    heard += 1;
    response.end("{}");
  });
  onTestFinished(other.close);
  // A client that follows a 307 repeats the method and the body, so a followed refresh would hand
  // its contents to the other address.
  const redirect = { status: 307, headers: { location: other.origin } };
  for (const path of [paths.hostedCall, paths.refresh]) {
    // With its access token expired, the app has to refresh before the hosted call can succeed
    // again.
    service.expireAccessTokens();
    service.before.set(path, async () => redirect);
    expect(await first.ask("fleetCredits")).toMatchObject({ ok: false });
    service.before.clear();
  }
  service.before.set(paths.poll, async () => redirect);
  expect(await first.ask("beginBrowserSignIn")).toMatchObject({ ok: true });
  expect(await first.ask("pollBrowserSignIn")).toMatchObject({ error: "network" });
  expect(await first.ask("cancelBrowserSignIn")).toEqual({ ok: true });
  expect(heard).toBe(0);
  // The page may still be asking by the refresh that was led away.
  await expect.poll(() => first.ask("fleetCredits")).toMatchObject({ ok: true });

  // When the service answers, the old token is no longer valid, and the operator quits meanwhile.
  service.expireAccessTokens();
  const held = service.hold(paths.refresh);
  // The app quits during this call, so it may fail. Its result doesn't matter here, but an
  // unhandled rejection would fail the test run.
  const call = first.ask("fleetCredits").catch(() => {});
  // Quitting begins only when the refresh has reached the service, so the answer with the new
  // tokens is still outstanding.
  await held.arrived;
  const quit = first.quit();
  // This gives the app time to end too early. If it did, the new pair would be lost, and the
  // second start below would find the operator signed out.
  await delay(2000);
  held.release();
  await Promise.all([call, quit]);
  // One pair from the sign-in and the others from two refreshes.
  expect(service.tokens).toHaveLength(issued + 6);
  expect(await findInFiles(machine.home, service.tokens)).toEqual([]);

  const second = await machine.start();
  const signedIn = { signedIn: true, email: "ada@example.com" };
  expect(await second.ask("authStatus")).toMatchObject(signedIn);
  expect(await second.ask("fleetCredits")).toMatchObject({ ok: true });
  expect(await second.ask("logout")).toEqual({ ok: true });
  expect(await second.ask("authStatus")).toMatchObject({ signedIn: false, storeAvailable: true });
  const files = await readdir(join(machine.home, ".config", "Ostrand"), { recursive: true });
  // Any file with "operator-" in its name counts as left over, except those that go on with
  // "provider-keys", which a logout doesn't concern.
  expect(files.filter((file) => /operator-(?!provider-keys)/.test(file))).toEqual([]);
  for (const { output } of [first, second]) {
    expect(service.tokens.filter((token) => output().includes(token))).toEqual([]);
  }
});

test("asks once to unlock a locked key store, and keeps its contents", async () => {
  const app = await machine.running();
  for (const provider of ["anthropic", "openai", "google", "kimi"]) {
    expect(await app.ask("operatorSetProviderKey", provider, "a-key")).toMatchObject({ ok: true });
  }
  await keyring.lock();
  // Not awaited yet, because the answer comes only after the dialog has been dismissed. Removing a
  // key needs the unlocked store just as saving one does.
  const clear = app.ask("operatorSetProviderKey", "kimi", "");
  await keyring.dismissDialog();
  expect(await clear).toMatchObject({ ok: false, reason: "unavailable" });

  // The page asks this each time its window gets the focus.
  expect(await app.ask("authStatus")).toMatchObject({ storeAvailable: false });
  expect(await app.ask("operatorDescribeProviderKeys")).toMatchObject({ storeAvailable: false });
  expect(await keyring.isAsking()).toBe(false);
  // An unchanged count shows that the sign-in stops before its first request, and not when there
  // are already tokens that can't be stored.
  const requests = service.requests.length;
  const begin = app.ask("beginBrowserSignIn");
  await keyring.dismissDialog();
  expect(await begin).toMatchObject({ error: "credential_storage" });
  expect(service.requests).toHaveLength(requests);

  await keyring.unlock();
  expect(await app.ask("operatorSetProviderKey", "kimi", "")).toEqual({ ok: true, cleared: true });
  // The other three keys are still there, so neither the dismissed question nor the removal of one
  // key has cost the rest.
  expect(await app.ask("operatorDescribeProviderKeys")).toEqual({
    configured: { anthropic: true, openai: true, google: true, kimi: false },
    storeAvailable: true,
  });
});

test("opens its page beside a locked key store, without a question", async () => {
  const machine = await openMachine();
  onTestFinished(machine.close);
  // Chromium chooses its password store by the desktop's name. GNOME leads it to the system's
  // keyring, which could then ask for a password at the start.
  machine.environment.XDG_CURRENT_DESKTOP = "GNOME";
  const keyring = await openKeyring(machine);
  await keyring.lock();
  await machine.start();
  // Its dialog needs half a second.
  await delay(2000);
  expect(await keyring.isAsking()).toBe(false);
});
