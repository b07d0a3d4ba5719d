import { createKeyedQueue, type KeyedQueue } from "../../common/keyedQueue.js";
import type { CredentialMutationState } from "./credentialLock.js";
import type { CredentialStore } from "./operatorCreds.js";
import type { BrowserSignInProgress } from "./signInGrant.js";
import type { TokenRefreshResult } from "./tokenRefresh.js";

/** The operator's account with one hosted service, as this process knows it. */
export interface Account {
  /** The origin of the service. Its credentials go nowhere else. */
  apiBase: string;
  isPackaged: boolean;
  fetch: typeof globalThis.fetch;
  store: CredentialStore;

  /** One at a time: whatever reads or writes several credential files. */
  queue: KeyedQueue;
  /** Written by `credentialLock`, sign-in and sign-out. */
  credentials: CredentialMutationState;
  refreshInFlight: Promise<TokenRefreshResult> | undefined;
  signIn: BrowserSignInProgress;
}

export function createAccount(
  settings: Pick<Account, "apiBase" | "isPackaged" | "store"> & Partial<Pick<Account, "fetch">>,
): Account {
  return {
    fetch: globalThis.fetch,
    ...settings,
    queue: createKeyedQueue(),
    credentials: {
      version: 0,
      invalidation: 0,
      accountEpoch: 0,
      isQuarantined: false,
      logoutPending: false,
    },
    refreshInFlight: undefined,
    signIn: { generation: 0 },
  };
}
