import { withAuthRefreshRetry } from "../account/tokenRefresh.js";
import { handleFleetCredits } from "../hosted/fleetCredits.js";
import { hostedDependencies } from "../hosted/fleetSynth.js";
import type { RequestHandlers } from "./requestHandlers.js";
import type { Shell } from "./shell.js";

/** Calls to the hosted service. One whose sign-in has expired is made once more after a refresh. */
export function hostedHandlers({ account }: Pick<Shell, "account">): RequestHandlers {
  const dependencies = hostedDependencies(account);
  return {
    "fleet:credits": () => withAuthRefreshRetry(account, () => handleFleetCredits(dependencies)),
  };
}
