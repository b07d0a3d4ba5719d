/*
 * Answers requests about signing in and out, provider keys and message drafts by passing them to
 * the account modules. The handlers share one account and its store, from which two small
 * dependency objects are built once: one for provider keys in the data folder, one for drafts in
 * the store's folder. Logout touches the drafts and leaves the keys alone. Arguments arrive from
 * the page as unknown values, so they are validated here or picked out of the payload one member
 * at a time.
 */
import { isJsonObject } from "../../../common/lib/json.js";
import {
  beginBrowserSignIn,
  cancelBrowserSignIn,
  pollBrowserSignIn,
} from "../../account/browserSignIn.js";
import { confirmBrowserSignIn } from "../../account/confirmationHold.js";
import { describeAuthSession } from "../../account/describeAuthSession.js";
import { clearAllDrafts, clearDraft, readDraft, saveDraft } from "../../account/messageDrafts.js";
import {
  describeOperatorJwt,
  getStoredAccountAccessToken,
  hasOperatorJwt,
} from "../../account/operatorCreds.js";
import { describeProviderKeys, setProviderKey } from "../../account/operatorProviderKeys.js";
import { handleLogout } from "../../account/signOut.js";
import { validate, vNonEmptyString, vString } from "../ipcValidation.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

export function accountHandlers({
  account,
  dataFolder,
  desktop,
}: Pick<Shell, "account" | "dataFolder" | "desktop">) {
  const { store } = account;
  const keys = { dataFolder, secrets: store.secrets };
  const drafts = {
    folder: store.folder,
    secrets: store.secrets,
    // A function and not a value, because these handlers outlive a session: the email is looked up
    // whenever the drafts code asks, so it follows whoever is signed in then.
    accountEmail: async () => (await describeAuthSession(account)).email,
  };

  return {
    "auth:status": () => describeAuthSession(account),
    "auth:begin-browser": () =>
      beginBrowserSignIn(account, (address) => desktop.system.openAddress(address)),
    "auth:poll-browser": () => pollBrowserSignIn(account),
    "auth:cancel-browser": () => cancelBrowserSignIn(account),
    "auth:confirm-browser": (_request, accept, confirmationId) =>
      confirmBrowserSignIn(account, accept, confirmationId),
    async "auth:logout"() {
      // Signing out blocks the account immediately, so that no draft can be saved after they were
      // cleared.
      const logout = handleLogout(account);
      // The logout promise is returned after this wait, so the page gets its answer when the
      // drafts have been cleared.
      await clearAllDrafts(drafts);
      return logout;
    },
    async "fleet:isAuthConfigured"() {
      // The checks stop at the first that decides. An operator JWT is enough by itself; without
      // one, a store that doesn't accept Supabase gives false before any account token is read. A
      // token that can't be read counts as none, so the request answers false and doesn't fail.
      if (await hasOperatorJwt(store)) return true;
      if (!store.acceptSupabase) return false;
      return (await getStoredAccountAccessToken(store).catch(() => null)) !== null;
    },

    "operator:describeJwt": () => describeOperatorJwt(store),
    "operator:setProviderKey"(_request, provider, key) {
      // Both values are validated before the loop looks at either, and the provider comes first,
      // so with " " and 7 the error is about the provider. The key has to be text but may be
      // empty, while the provider may not.
      for (const [name, result] of Object.entries({
        provider: validate(vNonEmptyString(), provider),
        key: validate(vString(), key),
      })) {
        if (result.ok) continue;
        throw new Error(`[ipc-validation] operator:setProviderKey: ${name} ${result.message}`);
      }
      return setProviderKey(keys, provider, key);
    },
    "operator:describeProviderKeys": () => describeProviderKeys(keys),

    "drafts:read": (_request, input) => readDraft(drafts, field(input, "scope")),
    "drafts:save": (_request, input) =>
      saveDraft(drafts, field(input, "scope"), field(input, "draft")),
    "drafts:clear": (_request, input) =>
      clearDraft(drafts, field(input, "scope"), field(input, "messageId")),
  } satisfies RequestHandlers;
}

/**
 * A payload that isn't a JSON object gives undefined instead of throwing, so the drafts code
 * receives a missing value: field("x", "scope") and field({}, "scope") are the same to it.
 */
function field(payload: unknown, name: string): unknown {
  return isJsonObject(payload) ? payload[name] : undefined;
}
