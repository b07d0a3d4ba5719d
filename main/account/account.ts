/*
 * Builds the starting state of an account: counters at zero, no refresh or sign-in under way, and
 * the global fetch unless the settings bring their own.
 */
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import type { Account } from "./accountState.js";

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
