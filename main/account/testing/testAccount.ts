import { onTestFinished } from "vitest";
import type { BrowserSignInState } from "../../../common/account/account.js";
import { createFakeDesktop } from "../../platform/testing/fakeDesktop.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { createAccount } from "../account.js";
import type { Account } from "../accountState.js";
import { beginBrowserSignIn, pollBrowserSignIn } from "../browserSignIn.js";
import { confirmBrowserSignIn } from "../confirmationHold.js";
import type { CredentialStore } from "../operatorCreds.js";
import { type AccountService, startAccountService } from "./accountService.js";

/** Asks for the session, and says that the account is the operator's. */
export async function continueAs(account: Account): Promise<BrowserSignInState> {
  const state = await pollBrowserSignIn(account);
  if (!("confirmationId" in state)) return state;
  return await confirmBrowserSignIn(account, true, state.confirmationId);
}

export interface TestAccount {
  account: Account;
  service: AccountService;
  /** The addresses that were opened in the system's browser. */
  opened: string[];
  /** Begins a sign-in and confirms it on the service's page. */
  confirmSignIn(): Promise<void>;
  signIn(): Promise<void>;
  /** The same account after a restart of the application. */
  restart(): Account;
}

/** An account with a local service and real files. */
export async function openTestAccount(
  settings: Partial<CredentialStore> = {},
): Promise<TestAccount> {
  const service = await startAccountService();
  onTestFinished(() => service.close());
  const store: CredentialStore = {
    folder: await makeFolder("ostrand-account-"),
    secrets: createFakeDesktop().secrets,
    devToken: null,
    acceptSupabase: false,
    ...settings,
  };
  const restart = () => createAccount({ apiBase: service.origin, isPackaged: false, store });
  const account = restart();
  const opened: string[] = [];

  async function confirmSignIn(): Promise<void> {
    const begun = await beginBrowserSignIn(account, async (address) => {
      opened.push(address);
    });
    if (!begun.ok) throw new Error(begun.message);
    service.confirm(opened.at(-1) ?? "");
  }
  return {
    account,
    service,
    opened,
    confirmSignIn,
    async signIn() {
      await confirmSignIn();
      const state = await continueAs(account);
      if (!state.ok) throw new Error(state.message);
    },
    restart,
  };
}
