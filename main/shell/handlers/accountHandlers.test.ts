/*
 * Sends requests through registered channels to the account handlers, with a test account and a
 * fake desktop behind them. The single test takes one account from signed out to signed in and
 * back, so its steps depend on their order: the draft and the provider key written in the middle
 * are what the folder listing after the logout is about.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { openTestAccount } from "../../account/testing/testAccount.js";
import { createFakeDesktop } from "../../platform/testing/fakeDesktop.js";
import { accountHandlers } from "./accountHandlers.js";
import { registerRequestChannels } from "./requestHandlers.js";

test("drafts go with the account that signs out, and provider keys stay", async () => {
  const { account, signIn } = await openTestAccount();
  const { folder } = account.store;
  const desktop = createFakeDesktop();
  await desktop.windows.open({
    title: "",
    width: 1,
    height: 1,
    minimumWidth: 1,
    minimumHeight: 1,
    background: "",
  });
  const handlers = accountHandlers({ account, dataFolder: folder, desktop });
  registerRequestChannels(desktop.channels, handlers);
  const draft = { scope: "team:w1", draft: { text: "Hello" } };
  expect(await desktop.request("drafts:save", [draft])).toMatchObject({ reason: "signed_out" });

  await signIn();
  expect(await desktop.request("fleet:isAuthConfigured")).toBe(true);
  expect(await desktop.request("drafts:save", [draft])).toEqual({ ok: true });
  await desktop.request("operator:setProviderKey", ["kimi", "a-key"]);
  // Both requests start before either is awaited, so the save arrives while the logout is still
  // running. It has to be refused, or it could write a draft after the clearing.
  const answers = [desktop.request("auth:logout"), desktop.request("drafts:save", [draft])];
  expect(await Promise.all(answers)).toMatchObject([{ ok: true }, { reason: "signed_out" }]);
  // An exact listing shows both halves of the rule: the draft saved above is gone, and the key
  // file is still there.
  expect(await readdir(folder)).toEqual(["operator-provider-keys.bin"]);
  expect(await desktop.request("fleet:isAuthConfigured")).toBe(false);

  await expect(desktop.request("operator:setProviderKey", [" ", "key"])).rejects.toThrow(
    "[ipc-validation] operator:setProviderKey: provider must not be empty",
  );
  await expect(desktop.request("operator:setProviderKey", ["kimi", 7])).rejects.toThrow(
    "[ipc-validation] operator:setProviderKey: key expected string, got number",
  );
});
