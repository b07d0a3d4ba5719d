import type { HostedDependencies } from "../../common/hosted/callHosted.js";
import type { Account } from "../account/accountState.js";
import { getAccountSessionGeneration, getOperatorJwtWithRefresh } from "../account/tokenRefresh.js";

/** For calls with the account that is signed in on this computer. */
export function hostedDependencies(account: Account): HostedDependencies {
  return {
    apiBase: account.apiBase,
    fetch: account.fetch,
    getToken: () => getOperatorJwtWithRefresh(account),
    getSessionGeneration: () => getAccountSessionGeneration(account),
  };
}
