/*
 * Puts together what a planning request needs: the account's hosted dependencies, a session check,
 * token renewal, and the reading and use of the operator's own keys. The session generation is
 * read once, and the check and the renewal share that value.
 */
import type { ProviderKeys } from "../../../common/account/account.js";
import type { PlanningDependencies } from "../../../common/hosted/fleetGenerate.js";
import type { Account } from "../../account/accountState.js";
import { getAccountSessionGeneration, refreshAccessToken } from "../../account/tokenRefresh.js";
import { hostedDependencies } from "../hostedDependencies.js";
import type { ByoDependencies } from "./byoAccounts.js";
import { executeByoRoute } from "./byoExecution.js";

/** For one request of the page. It keeps the account that is signed in at the beginning. */
export function generateDependencies(
  account: Account,
  own: { getProviderKeys(): Promise<ProviderKeys>; outsideBase: string | null },
): PlanningDependencies {
  const generation = getAccountSessionGeneration(account);
  const dependencies: ByoDependencies = {
    ...hostedDependencies(account),
    outsideBase: own.outsideBase,
    isSessionCurrent: () => getAccountSessionGeneration(account) === generation,
    refreshAuth: async () => (await refreshAccessToken(account, generation)).ok,
  };
  return {
    ...dependencies,
    ownKeys: {
      read: own.getProviderKeys,
      // Runs with the inner `dependencies`, so execution on the operator's keys is bound to the
      // same session generation as the rest of the request.
      execute: (task, authorization) => executeByoRoute(task, authorization, dependencies),
    },
  };
}
