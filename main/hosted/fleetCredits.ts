import type { HostedResult } from "../../common/hosted.js";
import type { JsonValue } from "../../common/json.js";
import { callHosted, type HostedDependencies } from "./callHosted.js";

/** The prepaid credit wallet of the signed-in account, as the service tells of it. */
export function handleFleetCredits(
  dependencies: HostedDependencies,
): Promise<HostedResult<{ wallet: JsonValue }>> {
  return callHosted(
    {
      path: "/v1/admin/credits",
      signedOut:
        "Ostrand cloud is not signed in. Open Settings to enable metered usage and the credit meter.",
      expired:
        "Ostrand cloud sign-in was rejected by the backend. Open Settings and sign in again.",
      unreachable: "Network error reading credits",
      isFree: true,
      read: (wallet) => ({ ok: true, wallet }),
    },
    dependencies,
  );
}
